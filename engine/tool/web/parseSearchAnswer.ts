import { Effect, Schema } from "effect"

const Answer = Schema.fromJsonString(
  Schema.Struct({
    result: Schema.Struct({ content: Schema.Array(Schema.Struct({ type: Schema.String, text: Schema.String })) }),
  }),
)

const textOf = Effect.fnUntraced(function* (payload: string) {
  const json = payload.trim()
  if (!json.startsWith("{")) return undefined
  const { result } = yield* Schema.decodeEffect(Answer)(json)
  return result.content.find(({ text }) => text !== "")?.text
})

const prefix = "data: "

/** The first text of an answer, which comes as JSON or as a stream of events. */
export const parseSearchAnswer = Effect.fn("McpWebSearch.parseResponse")(function* (body: string) {
  const events = body.split("\n").filter((line) => line.startsWith(prefix))
  for (const payload of [body, ...events.map((line) => line.slice(prefix.length))]) {
    const found = yield* textOf(payload)
    if (found !== undefined) return found
  }
  return undefined
})
