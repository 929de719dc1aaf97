/*
 * Reads and writes the messages format, in which an answer is a list of numbered blocks. `blockOf`
 * gives a block without its content and the deltas that fill it, which `write` sends one after the
 * other, while `wholeBlock` takes the same start and puts the full content in. `headOf` serves
 * both the first event of a stream and the whole answer. A writer counts its blocks, so it belongs
 * to one answer.
 */
import type { Content, Finish } from "../answers.ts"
import { MessageList, textOf, type ToolCall } from "../conversation.ts"
import { type Ending, identifier, pieces, type Protocol } from "./Protocol.ts"

const reasons: Readonly<Record<Finish, string>> = {
  stop: "end_turn",
  "tool-calls": "tool_use",
  length: "max_tokens",
  "content-filter": "refusal",
}

/**
 * Cached tokens are left out of `input_tokens`, and there is no total: input 100 with 40 cached
 * gives 60 and 40.
 */
const usageOf = ({ usage }: Ending) => ({
  input_tokens: usage.input - usage.cached,
  cache_read_input_tokens: usage.cached,
  cache_creation_input_tokens: 0,
  output_tokens: usage.output,
})

const headOf = (model: string, ending: Ending) => ({
  id: identifier("msg"),
  type: "message",
  role: "assistant",
  model,
  stop_sequence: null,
  usage: usageOf(ending),
})

/** An empty block, and the pieces that fill it. */
const blockOf = (content: Content) => {
  if (content.type === "call") {
    const start = { type: "tool_use", id: content.id ?? identifier("toolu"), name: content.name, input: {} }
    return { start, deltas: pieces(content.input).map((partial_json) => ({ type: "input_json_delta", partial_json })) }
  }
  if (content.type === "text") {
    const deltas = pieces(content.text).map((text) => ({ type: "text_delta", text }))
    return { start: { type: "text", text: "" }, deltas }
  }
  const deltas = pieces(content.text).map((thinking) => ({ type: "thinking_delta", thinking }))
  // The signature comes as the last delta, after the thoughts, and even when their text is empty.
  const signature = { type: "signature_delta", signature: identifier("signature") }
  return { start: { type: "thinking", thinking: "", signature: "" }, deltas: [...deltas, signature] }
}

const wholeBlock = (content: Content) => {
  const { start } = blockOf(content)
  if (content.type === "text") return { ...start, text: content.text }
  // The stream sends the input as text, but here it has to be a value, so an input that isn't JSON
  // throws.
  if (content.type === "call") return { ...start, input: JSON.parse(content.input) }
  return { ...start, thinking: content.text, signature: identifier("signature") }
}

const callsIn = (blocks: ReadonlyArray<any>): ReadonlyArray<ToolCall> =>
  blocks.filter(({ type }) => type === "tool_use").map(({ id, name, input }) => ({ id, name, input }))

export const messages: Protocol = {
  path: /\/messages$/,

  read: ({ system, messages: given, tools = [] }) => {
    const list = new MessageList()
    for (const { role, content } of given) {
      // A content can be a plain string; it then has no blocks to search, and `textOf` gets it as
      // it is.
      const blocks: ReadonlyArray<any> = Array.isArray(content) ? content : []
      // Results are listed before the words and calls of the same message.
      for (const { type, tool_use_id, content: output } of blocks) {
        if (type === "tool_result") list.result(tool_use_id, textOf(output))
      }
      const text = textOf(content)
      const calls = callsIn(blocks)
      if (text !== "" || calls.length > 0) list.say(role, text, calls)
    }
    return { system: textOf(system), messages: list.messages, tools: tools.map((tool: any) => tool.name) }
  },

  write: (model, ending) => {
    let next = 0
    return {
      // The stop reason is null until `message_delta` tells it, which also repeats the usage.
      start: () => [{ type: "message_start", message: { ...headOf(model, ending), content: [], stop_reason: null } }],
      content: (content) => {
        const index = next++
        const { start, deltas } = blockOf(content)
        return [
          { type: "content_block_start", index, content_block: start },
          ...deltas.map((delta) => ({ type: "content_block_delta", index, delta })),
          { type: "content_block_stop", index },
        ]
      },
      end: () => [
        {
          type: "message_delta",
          delta: { stop_reason: reasons[ending.finish], stop_sequence: null },
          usage: usageOf(ending),
        },
        { type: "message_stop" },
      ],
    }
  },

  whole: (model, contents, ending) => ({
    ...headOf(model, ending),
    content: contents.map(wholeBlock),
    stop_reason: reasons[ending.finish],
  }),

  refusal: ({ message, code }) => ({ type: "error", error: { type: code, message } }),
}
