/*
 * Reads and writes the responses format, in which an answer is a list of output items. For a
 * stream, `itemOf` builds the finished item first; `emptied` strips it for the opening event,
 * `deltasOf` spells out its content, and the full item closes it. The writer keeps these items and
 * a running number for its events, so its methods have to be called in the order in which their
 * events are sent. `end` and `whole` share `endOf`, which gives both the same closing fields.
 */
import type { Content } from "../answers.ts"
import { MessageList, parsed, textOf } from "../conversation.ts"
import { type Ending, identifier, pieces, type Protocol } from "./Protocol.ts"

const usageOf = ({ usage }: Ending) => ({
  input_tokens: usage.input,
  input_tokens_details: { cached_tokens: usage.cached },
  output_tokens: usage.output,
  output_tokens_details: { reasoning_tokens: usage.reasoning },
  total_tokens: usage.input + usage.output,
})

const headOf = (model: string) => ({ id: identifier("resp"), object: "response", created_at: 1_767_225_600, model })

/**
 * A finish that is missing here counts as completed, so `stop` and `tool-calls` leave
 * `incomplete_details` null.
 */
const incomplete: Partial<Record<Ending["finish"], string>> = {
  length: "max_output_tokens",
  "content-filter": "content_filter",
}

const endOf = (ending: Ending, output: ReadonlyArray<object>) => {
  const reason = incomplete[ending.finish]
  return {
    status: reason ? "incomplete" : "completed",
    incomplete_details: reason ? { reason } : null,
    output,
    usage: usageOf(ending),
  }
}

/** Thoughts are sealed for clients that keep them in place of the provider. */
const isSealed = ({ include = [] }: any): boolean => include.includes("reasoning.encrypted_content")

/** Ids of calls have two forms here: that of the item, and that which its result names. */
const itemOf = (content: Content, body: unknown) => {
  if (content.type === "call") {
    const call_id = content.id ?? identifier("call")
    const item = { type: "function_call", id: identifier("fc"), call_id, status: "completed" }
    return { ...item, name: content.name, arguments: content.input }
  }
  if (content.type === "reasoning") {
    const summary = [{ type: "summary_text", text: content.text }]
    const seal = isSealed(body) && { encrypted_content: identifier("sealed") }
    return { type: "reasoning", id: identifier("rs"), summary, ...seal }
  }
  const part = { type: "output_text", text: content.text, annotations: [] }
  return { type: "message", id: identifier("msg"), role: "assistant", status: "completed", content: [part] }
}

/**
 * Keeps the ids and clears what the deltas will fill. The `in` checks let it take items of
 * different kinds: a call loses its arguments, a reasoning its summary, a message its content.
 */
const emptied = (item: object) => ({
  ...item,
  ...("arguments" in item && { arguments: "" }),
  ...("summary" in item && { summary: [] }),
  ...("content" in item && { content: [] }),
})

/** A part of an item: begun, filled bit by bit, and repeated whole. */
const partOf = (names: readonly [part: string, text: string], place: object, part: object, text: string) => {
  // `around` names the events of the part, `within` those of its text. A text of 30 characters
  // makes six: one added, three deltas of 12, 12 and 6, and two that repeat it whole.
  const [around, within] = names
  return [
    { type: `${around}.added`, ...place, part: { ...part, text: "" } },
    ...pieces(text).map((delta) => ({ type: `${within}.delta`, ...place, delta })),
    { type: `${within}.done`, ...place, text },
    { type: `${around}.done`, ...place, part: { ...part, text } },
  ]
}

const deltasOf = (content: Content, item_id: string, output_index: number): ReadonlyArray<object> => {
  const place = { item_id, output_index }
  if (content.type === "call") {
    const type = "response.function_call_arguments"
    return [
      ...pieces(content.input).map((delta) => ({ type: `${type}.delta`, ...place, delta })),
      { type: `${type}.done`, ...place, name: content.name, arguments: content.input },
    ]
  }
  if (content.type === "text") {
    const names = ["response.content_part", "response.output_text"] as const
    return partOf(names, { ...place, content_index: 0 }, { type: "output_text", annotations: [] }, content.text)
  }
  const names = ["response.reasoning_summary_part", "response.reasoning_summary_text"] as const
  return partOf(names, { ...place, summary_index: 0 }, { type: "summary_text" }, content.text)
}

export const responses: Protocol = {
  path: /\/responses$/,

  read: ({ instructions = "", input, tools = [] }) => {
    const list = new MessageList()
    // Empty instructions are dropped, so that the joined text doesn't begin with a blank line.
    const system = [instructions].filter(Boolean)
    const items: ReadonlyArray<any> = typeof input === "string" ? [{ role: "user", content: input }] : input
    // Each call becomes a message of its own without words. Items of other types that have no role
    // are passed over.
    for (const { type, role, content, call_id, name, arguments: args, output } of items) {
      if (type === "function_call") list.say("assistant", "", [{ id: call_id, name, input: parsed(args) }])
      else if (type === "function_call_output") list.result(call_id, textOf(output))
      else if (role === "system" || role === "developer") system.push(textOf(content))
      else if (role) list.say(role, textOf(content))
    }
    const names = tools.map((tool: any) => tool.name ?? tool.type)
    return { system: system.join("\n\n"), messages: list.messages, tools: names }
  },

  write: (model, ending, body) => {
    const head = headOf(model)
    const output: Array<object> = []
    let sequence_number = 0
    // The number runs on through the whole stream: `start` takes 0, and the first content goes on
    // from 1.
    const counted = (events: ReadonlyArray<object>) =>
      events.map((event) => ({ ...event, sequence_number: sequence_number++ }))
    return {
      start: () => counted([{ type: "response.created", response: { ...head, status: "in_progress", output: [] } }]),
      content: (content) => {
        // Built once, because its ids have to be the same in the opening event, the deltas, the
        // closing event and the list that `end` sends.
        const item = itemOf(content, body)
        // `push` returns the new length, so the first item gets 1 - 1 = 0.
        const output_index = output.push(item) - 1
        return counted([
          { type: "response.output_item.added", output_index, item: emptied(item) },
          ...deltasOf(content, item.id, output_index),
          { type: "response.output_item.done", output_index, item },
        ])
      },
      end: () => {
        // The status names the event as well: `response.completed` or `response.incomplete`.
        const { status, ...end } = endOf(ending, output)
        return counted([{ type: `response.${status}`, response: { ...head, status, ...end } }])
      },
    }
  },

  whole: (model, contents, ending, body) => {
    const output = contents.map((content) => itemOf(content, body))
    return { ...headOf(model), ...endOf(ending, output) }
  },

  refusal: ({ message, code }) => ({
    type: "error",
    sequence_number: 0,
    error: { type: code, code, message, param: null },
  }),
}
