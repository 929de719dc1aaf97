/**
 * The texts of one answer as they grow. Listeners hear every piece; a text is stored when it begins and when it ends. A piece
 * is kept before anybody hears of it: who hears it can stop the answer, and then this is all that will be stored.
 */
import { Effect } from "effect"
import { PartID } from "../../foundation/identifier/PartID.ts"
import type { EventOf } from "../../llm/LLMEvent.ts"
import type * as Plugin from "../../plugin/Plugin.ts"
import type { Assistant } from "../../session/record/Message.ts"
import type { ReasoningPart, TextPart } from "../../session/record/Part.ts"
import type * as Session from "../../session/Session.ts"

type Noted = Pick<EventOf<"textDelta">, "providerMetadata">

type Piece = Pick<EventOf<"textDelta">, "text" | "providerMetadata">

const metadataOf = ({ providerMetadata }: Noted) => (providerMetadata ? { metadata: providerMetadata } : {})

export const make = (sessions: Session.Interface, plugins: Plugin.Interface, message: Assistant) => {
  const { id: messageID, sessionID } = message
  const place = () => ({ id: PartID.ascending(), sessionID, messageID })
  /** One text at a time, but several blocks of reasoning. */
  let text: TextPart | undefined
  const reasoning = new Map<string, ReasoningPart>()

  const grown = <P extends TextPart | ReasoningPart>(part: P, piece: Piece): P => ({
    ...part,
    text: part.text + piece.text,
    ...metadataOf(piece),
  })

  const tell = ({ id: partID }: TextPart | ReasoningPart, { text: delta }: Piece) =>
    sessions.updatePartDelta({ sessionID, messageID, partID, field: "text", delta })

  const finishReasoning = Effect.fnUntraced(function* (id: string, noted: Noted = {}) {
    const part = reasoning.get(id)
    if (!part) return
    const finished = { ...part, ...metadataOf(noted), time: { start: part.time.start, end: Date.now() } }
    reasoning.set(id, finished)
    yield* sessions.updatePart(finished)
    reasoning.delete(id)
  })

  const ended = (part: TextPart): TextPart => ({
    ...part,
    time: { start: part.time?.start ?? Date.now(), end: Date.now() },
  })

  const finishAllReasoning = Effect.suspend(() =>
    Effect.forEach([...reasoning.keys()], (id) => finishReasoning(id), { discard: true }),
  )

  return {
    startText: Effect.fnUntraced(function* (event: EventOf<"textStart">) {
      text = { ...place(), type: "text", text: "", time: { start: Date.now() }, ...metadataOf(event) }
      return yield* sessions.updatePart(text)
    }),
    growText: Effect.fnUntraced(function* (event: EventOf<"textDelta">) {
      if (!text) return
      text = grown(text, event)
      yield* tell(text, event)
    }),
    endText: Effect.fnUntraced(function* (event: EventOf<"textEnd">) {
      if (!text) return
      const part = text
      const input = { sessionID, messageID, partID: part.id }
      const output = yield* plugins.trigger("experimental.text.complete", input, { text: part.text })
      text = { ...ended(part), text: output.text, ...metadataOf(event) }
      yield* sessions.updatePart(text)
      text = undefined
    }),

    startReasoning: Effect.fnUntraced(function* (event: EventOf<"reasoningStart">) {
      if (reasoning.has(event.id)) return undefined
      const part: ReasoningPart = {
        ...place(),
        type: "reasoning",
        text: "",
        time: { start: Date.now() },
        ...metadataOf(event),
      }
      reasoning.set(event.id, part)
      return yield* sessions.updatePart(part)
    }),
    growReasoning: Effect.fnUntraced(function* (event: EventOf<"reasoningDelta">) {
      const part = reasoning.get(event.id)
      if (!part) return
      const longer = grown(part, event)
      reasoning.set(event.id, longer)
      yield* tell(longer, event)
    }),
    endReasoning: (event: EventOf<"reasoningEnd">) => finishReasoning(event.id, event),
    finishAllReasoning,

    /** The texts of a given up attempt grow no more. */
    forget: () => {
      text = undefined
      reasoning.clear()
    },
    /** Keeps what there is of texts that were broken off. */
    close: Effect.fnUntraced(function* () {
      if (text) yield* sessions.updatePart(ended(text))
      text = undefined
      yield* finishAllReasoning
    }),
  }
}

export type StreamedTexts = ReturnType<typeof make>
