/*
 * Speaks the chat completions format from the side of the model: `read` turns a request into the
 * shared form of a conversation, and `write` or `whole` turns an answer into chunks or one object.
 * Both ways of answering share `functionCall`, `reasons` and `usageOf`, so they differ in how the
 * content is cut, not in what it says. A writer holds the id of its answer and a count of its
 * calls, so it serves one answer, with `start` first and `end` last.
 */
import type { Content, Finish } from "../answers.ts"
import { MessageList, parsed, textOf } from "../conversation.ts"
import { type Ending, identifier, pieces, type Protocol } from "./Protocol.ts"

const reasons: Readonly<Record<Finish, string>> = {
  stop: "stop",
  "tool-calls": "tool_calls",
  length: "length",
  "content-filter": "content_filter",
}

/**
 * Cached and reasoning tokens are parts of the input and output, so they aren't added again: input
 * 100 with 40 cached and output 20 with 5 of reasoning total 120.
 */
const usageOf = ({ usage }: Ending) => ({
  prompt_tokens: usage.input,
  completion_tokens: usage.output,
  total_tokens: usage.input + usage.output,
  prompt_tokens_details: { cached_tokens: usage.cached },
  completion_tokens_details: { reasoning_tokens: usage.reasoning },
})

const functionCall = (content: Content & { type: "call" }, args: string) => ({
  id: content.id ?? identifier("call"),
  type: "function",
  function: { name: content.name, arguments: args },
})

/**
 * Gives null in place of an empty string, so an answer made of calls alone has `content: null`.
 */
const joined = (contents: ReadonlyArray<Content>, type: "text" | "reasoning") =>
  contents.flatMap((content) => (content.type === type ? [content.text] : [])).join("") || null

export const chatCompletions: Protocol = {
  path: /\/chat\/completions$/,

  read: ({ messages, tools = [] }) => {
    const list = new MessageList()
    const system: Array<string> = []
    for (const { role, content, tool_calls = [], tool_call_id } of messages) {
      if (role === "system" || role === "developer") system.push(textOf(content))
      else if (role === "tool") list.result(tool_call_id, textOf(content))
      else {
        const calls = tool_calls.map((call: any) => ({
          id: call.id,
          name: call.function.name,
          input: parsed(call.function.arguments),
        }))
        list.say(role, textOf(content), calls)
      }
    }
    const names = tools.map((tool: any) => tool.function?.name ?? tool.type)
    return { system: system.join("\n\n"), messages: list.messages, tools: names }
  },

  write: (model, ending) => {
    const head = { id: identifier("chatcmpl"), object: "chat.completion.chunk", created: 1_767_225_600, model }
    const chunk = (delta: object, finish_reason: string | null = null) => ({
      ...head,
      choices: [{ index: 0, delta, finish_reason }],
    })
    let calls = 0
    // Calls have a count of their own, which text doesn't move. The first chunk names the call
    // with empty arguments; later ones have just the index to say where their piece belongs. An
    // input of 30 characters makes 1 + 3 chunks, with pieces of 12, 12 and 6.
    const callChunks = (content: Content & { type: "call" }) => {
      const index = calls++
      const first = { index, ...functionCall(content, "") }
      const rest = pieces(content.input).map((piece) => ({ index, function: { arguments: piece } }))
      return [first, ...rest].map((call) => chunk({ tool_calls: [call] }))
    }
    return {
      start: () => [chunk({ role: "assistant", content: "" })],
      content: (content) => {
        if (content.type === "call") return callChunks(content)
        const field = content.type === "text" ? "content" : "reasoning_content"
        return pieces(content.text).map((piece) => chunk({ [field]: piece }))
      },
      // The usage comes in a chunk of its own without choices, after the one with the finish
      // reason.
      end: () => [chunk({}, reasons[ending.finish]), { ...head, choices: [], usage: usageOf(ending) }, "[DONE]"],
    }
  },

  whole: (model, contents, ending) => {
    const calls = contents.flatMap((content) => (content.type === "call" ? [functionCall(content, content.input)] : []))
    const message = {
      role: "assistant",
      content: joined(contents, "text"),
      reasoning_content: joined(contents, "reasoning"),
      ...(calls.length > 0 && { tool_calls: calls }),
    }
    return {
      id: identifier("chatcmpl"),
      object: "chat.completion",
      created: 1_767_225_600,
      model,
      choices: [{ index: 0, message, finish_reason: reasons[ending.finish] }],
      usage: usageOf(ending),
    }
  },

  refusal: ({ message, code }) => ({ error: { message, type: code, param: null, code } }),
}
