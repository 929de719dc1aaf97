/*
 * Reads and writes the Converse format, whose streams are binary frames and not server-sent
 * events. `read` takes a request apart into text, calls and results; `deltasOf` cuts a content for
 * the stream, while `wholeBlock` renders it in one go for `whole`. Events keep their name in
 * `type` until `frame` moves it to a header. The model and the wish for a stream come from the
 * address, by the groups in `path`.
 */
import type { Content, Finish } from "../answers.ts"
import { MessageList, parsed, textOf } from "../conversation.ts"
import { eventStreamFrame } from "./eventStreamFrame.ts"
import { type Ending, identifier, pieces, type Protocol, type StreamEvent } from "./Protocol.ts"

const reasons: Readonly<Record<Finish, string>> = {
  stop: "end_turn",
  "tool-calls": "tool_use",
  length: "max_tokens",
  "content-filter": "content_filtered",
}

/**
 * Cached tokens are reported apart, so they leave `inputTokens` but stay in the total: input 100
 * with 40 cached and output 20 gives 60, 40 and 120.
 */
const usageOf = ({ usage }: Ending) => ({
  inputTokens: usage.input - usage.cached,
  outputTokens: usage.output,
  totalTokens: usage.input + usage.output,
  cacheReadInputTokens: usage.cached,
  cacheWriteInputTokens: 0,
})

/** Some letters hide how long an event is. */
const frame = ({ type = "", ...payload }: StreamEvent): Uint8Array => {
  // The ending of the name decides the kind, so the types that `refusal` makes go out as
  // exceptions: `throttlingException` gets `:exception-type`, `messageStop` gets `:event-type`.
  const kind = type.endsWith("Exception") ? "exception" : "event"
  const headers = { ":message-type": kind, [`:${kind}-type`]: type, ":content-type": "application/json" }
  return eventStreamFrame(headers, JSON.stringify({ ...payload, p: "abcd" }))
}

const deltasOf = (content: Content): ReadonlyArray<object> => {
  if (content.type === "call") return pieces(content.input).map((input) => ({ toolUse: { input } }))
  if (content.type === "text") return pieces(content.text).map((piece) => ({ text: piece }))
  const thoughts = pieces(content.text).map((piece) => ({ reasoningContent: { text: piece } }))
  return [...thoughts, { reasoningContent: { signature: identifier("signature") } }]
}

const wholeBlock = (content: Content) => {
  if (content.type === "text") return { text: content.text }
  if (content.type === "call") {
    return {
      toolUse: { toolUseId: content.id ?? identifier("tooluse"), name: content.name, input: parsed(content.input) },
    }
  }
  return { reasoningContent: { reasoningText: { text: content.text, signature: identifier("signature") } } }
}

const blocksOf = (content: ReadonlyArray<any>, kind: string): ReadonlyArray<any> =>
  content.flatMap((block) => (block[kind] ? [block[kind]] : []))

export const converse: Protocol = {
  path: /\/model\/(?<model>[^/]+)\/converse(?<stream>-stream)?$/,
  stream: { type: "application/vnd.amazon.eventstream", frame },

  read: ({ system, messages, toolConfig }) => {
    const list = new MessageList()
    for (const { role, content } of messages) {
      // Results go on the list before the words of the same message. The check below then skips a
      // message that has neither words nor calls.
      for (const { toolUseId, content: output } of blocksOf(content, "toolResult")) {
        list.result(toolUseId, textOf(output))
      }
      const words = textOf(content)
      const calls = blocksOf(content, "toolUse").map(({ toolUseId: id, name, input }) => ({ id, name, input }))
      if (words !== "" || calls.length > 0) list.say(role, words, calls)
    }
    const tools = blocksOf(toolConfig?.tools ?? [], "toolSpec").map(({ name }) => name)
    return { system: textOf(system), messages: list.messages, tools }
  },

  write: (_, ending) => {
    let next = 0
    return {
      start: () => [{ type: "messageStart", role: "assistant" }],
      content: (content) => {
        const contentBlockIndex = next++
        // Just calls get a start event, as it carries their id and name. For other contents this
        // is false, and the block opens with its first delta.
        const toolUse = content.type === "call" && {
          toolUseId: content.id ?? identifier("tooluse"),
          name: content.name,
        }
        return [
          ...(toolUse ? [{ type: "contentBlockStart", contentBlockIndex, start: { toolUse } }] : []),
          ...deltasOf(content).map((delta) => ({ type: "contentBlockDelta", contentBlockIndex, delta })),
          { type: "contentBlockStop", contentBlockIndex },
        ]
      },
      end: () => [
        { type: "messageStop", stopReason: reasons[ending.finish] },
        { type: "metadata", usage: usageOf(ending), metrics: { latencyMs: 1 } },
      ],
    }
  },

  whole: (_, contents, ending) => ({
    output: { message: { role: "assistant", content: contents.map(wholeBlock) } },
    stopReason: reasons[ending.finish],
    usage: usageOf(ending),
    metrics: { latencyMs: 1 },
  }),

  // 429 has to be tested first, as it is below 500 too. So 404 makes a `validationException` and
  // 503 a `serviceUnavailableException`.
  refusal: ({ status, message }) => ({
    type: status === 429 ? "throttlingException" : status < 500 ? "validationException" : "serviceUnavailableException",
    message,
  }),
}
