/** Cuts the binary streams of AWS into records of one event each: `{ contentBlockDelta: { … } }`. */
import type { Message } from "@smithy/eventstream-codec"
import { Effect, Stream } from "effect"
import type { LLMError } from "../LLMError.ts"
import { isRecord, type JsonObject } from "../Options.ts"
import { errorText, eventError, parseJson } from "../ProviderShared.ts"
import type { Framing } from "./Framing.ts"

/** Says how long a message is, itself included. */
const LENGTH_BYTES = 4

type Decode = (frame: Uint8Array) => Message

/** The whole messages in these bytes, and what is left of them. */
const cut = (bytes: Uint8Array) => {
  const frames: Array<Uint8Array> = []
  let rest = bytes
  while (rest.length >= LENGTH_BYTES) {
    const length = new DataView(rest.buffer, rest.byteOffset).getUint32(0)
    if (rest.length < length) break
    // Whatever is too short to be a message is for the decoder to refuse.
    const end = Math.max(length, LENGTH_BYTES)
    frames.push(rest.subarray(0, end))
    rest = rest.subarray(end)
  }
  return { frames, rest }
}

const together = (rest: Uint8Array, chunk: Uint8Array): Uint8Array =>
  rest.length === 0 ? chunk : Buffer.concat([rest, chunk])

/** Providers report failures in messages of kinds of their own, whose names stand elsewhere. */
const nameOf = ({ headers }: Message): string | undefined => {
  const text = (name: string) => {
    const value = headers[name]?.value
    return typeof value === "string" ? value : undefined
  }
  const kind = text(":message-type")
  if (kind === "error") return `${text(":error-code") ?? "unknown"}Exception`
  return kind === "event" || kind === "exception" ? text(`:${kind}-type`) : undefined
}

const readFrame = (route: string, decode: Decode) =>
  Effect.fnUntraced(function* (frame: Uint8Array) {
    const message = yield* Effect.try({
      try: () => decode(frame),
      catch: (error) => eventError(route, `Failed to decode Bedrock Converse event-stream frame: ${errorText(error)}`),
    })
    const name = nameOf(message)
    const told = message.headers[":error-message"]?.value
    if (name !== undefined && told !== undefined) return [{ [name]: { message: String(told) } }]
    const text = new TextDecoder().decode(message.body)
    if (name === undefined || text === "") return []
    const failure = "Failed to parse Bedrock Converse event-stream payload"
    const payload = yield* parseJson(route, text, failure)
    if (!isRecord(payload)) return yield* eventError(route, failure, text)
    // It only hides how long the payload is.
    const { p: _, ...event } = payload
    return [{ [name]: event }]
  })

/** It takes a while to load, and few ask AWS. */
const decoder = Effect.map(
  Effect.promise(() => import("@smithy/eventstream-codec")),
  ({ EventStreamCodec }): Decode => {
    const codec = new EventStreamCodec(
      (bytes) => Buffer.from(bytes as Uint8Array).toString(),
      (text) => Buffer.from(text),
    )
    return (frame) => codec.decode(frame)
  },
)

export const awsEventStream = (route: string): Framing<JsonObject> => {
  const read = (bytes: Stream.Stream<Uint8Array, LLMError>) => (decode: Decode) =>
    Stream.mapAccumEffect(
      bytes,
      (): Uint8Array => new Uint8Array(),
      (rest, chunk) => {
        const { frames, rest: left } = cut(together(rest, chunk))
        return Effect.map(
          Effect.forEach(frames, readFrame(route, decode)),
          (events) => [left, events.flat() as ReadonlyArray<JsonObject>] as const,
        )
      },
    )
  return { id: "aws-event-stream", frame: (bytes) => Stream.unwrap(Effect.map(decoder, read(bytes))) }
}
