/*
 * Translates between the shared conversation and the generateContent format. `read` sorts the
 * parts of a turn into results, words and calls. `partsOf` makes the parts of an answer both for
 * `write`, which sends one part a chunk, and for `whole`, which puts them all in one candidate. No
 * event opens a stream, so `start` is empty, and the last chunk has a finish reason but no parts.
 */
import type { Content, Finish } from "../answers.ts"
import { MessageList, parsed, textOf } from "../conversation.ts"
import { type Ending, identifier, pieces, type Protocol } from "./Protocol.ts"

const reasons: Readonly<Record<Finish, string>> = {
  stop: "STOP",
  "tool-calls": "STOP",
  length: "MAX_TOKENS",
  "content-filter": "SAFETY",
}

/**
 * Reasoning is taken out of the candidates' count: output 20 with 5 of reasoning gives 15 and 5,
 * and with input 100 the total is 120.
 */
const usageOf = ({ usage }: Ending) => ({
  promptTokenCount: usage.input,
  cachedContentTokenCount: usage.cached,
  candidatesTokenCount: usage.output - usage.reasoning,
  thoughtsTokenCount: usage.reasoning,
  totalTokenCount: usage.input + usage.output,
})

/** Calls come whole, words bit by bit. */
const partsOf = (content: Content): ReadonlyArray<object> => {
  if (content.type === "call") {
    const functionCall = { id: content.id ?? identifier("call"), name: content.name, args: parsed(content.input) }
    return [{ functionCall, thoughtSignature: identifier("signature") }]
  }
  return pieces(content.text).map((text) => ({ text, ...(content.type === "reasoning" && { thought: true }) }))
}

/** An answer without a single part is one, too. */
const candidate = (parts: ReadonlyArray<object>, finishReason?: string) => ({
  content: { role: "model", ...(parts.length > 0 && { parts }) },
  ...(finishReason && { finishReason }),
  index: 0,
})

/**
 * One pattern serves both endings: `:streamGenerateContent` fills the group `stream`,
 * `:generateContent` leaves it undefined.
 */
export const generateContent: Protocol = {
  path: /\/models\/(?<model>[^/]+):(?:(?<stream>streamG)|g)enerateContent$/,

  read: ({ systemInstruction, contents, tools = [] }) => {
    const list = new MessageList()
    for (const { role, parts } of contents) {
      for (const { functionResponse: result } of parts) {
        // Without an id the name stands in, here and for the calls below, so that a result still
        // finds its call.
        if (result) list.result(result.id ?? result.name, textOf([{ text: result.response.content }]))
      }
      const text = textOf(parts.filter((part: any) => !part.thought))
      const calls = parts.flatMap(({ functionCall: call }: any) =>
        call ? [{ id: call.id ?? call.name, name: call.name, input: call.args }] : [],
      )
      if (text !== "" || calls.length > 0) list.say(role === "model" ? "assistant" : "user", text, calls)
    }
    const declared = tools.flatMap(({ functionDeclarations = [] }: any) => functionDeclarations)
    return {
      system: textOf(systemInstruction?.parts),
      messages: list.messages,
      tools: declared.map(({ name }: any) => name),
    }
  },

  write: (modelVersion, ending) => {
    // Made once, so that the chunks of a stream share one `responseId`. The usage is repeated in
    // each of them, as no event carries it alone.
    const head = { modelVersion, responseId: identifier("response") }
    const chunk = (parts: ReadonlyArray<object>, finishReason?: string) => ({
      candidates: [candidate(parts, finishReason)],
      usageMetadata: usageOf(ending),
      ...head,
    })
    return {
      start: () => [],
      content: (content) => partsOf(content).map((part) => chunk([part])),
      end: () => [chunk([], reasons[ending.finish])],
    }
  },

  whole: (modelVersion, contents, ending) => ({
    candidates: [candidate(contents.flatMap(partsOf), reasons[ending.finish])],
    usageMetadata: usageOf(ending),
    modelVersion,
  }),

  // `code` is the HTTP status here, and the refusal's own code goes to `status`.
  refusal: ({ status, message, code }) => ({ error: { code: status, message, status: code } }),
}
