/** The texts of one answer as they grow. Listeners hear every piece; a text is stored when it begins and when it ends. */
import { Effect } from "effect"
import { PartID } from "../../foundation/identifier/PartID.ts"
import type { EventOf } from "../../llm/LLMEvent.ts"
import type * as Plugin from "../../plugin/Plugin.ts"
import type { Assistant } from "../../session/record/Message.ts"
import type { ReasoningPart, TextPart } from "../../session/record/Part.ts"
import type * as Session from "../../session/Session.ts"

type Noted = Pick<EventOf<"textDelta">, "providerMetadata">

const metadataOf = ({ providerMetadata }: Noted) => (providerMetadata ? { metadata: providerMetadata } : {})

export const make = (sessions: Session.Interface, plugins: Plugin.Interface, message: Assistant) => {
  const { id: messageID, sessionID } = message
  const place = () => ({ id: PartID.ascending(), sessionID, messageID })
  /** One text at a time, but several blocks of reasoning. */
  let text: TextPart | undefined
  const reasoning = new Map<string, ReasoningPart>()

  const grow = <P extends TextPart | ReasoningPart>(
    part: P,
    piece: Pick<EventOf<"textDelta">, "text" | "providerMetadata">,
  ) =>
    Effect.as(sessions.updatePartDelta({ sessionID, messageID, partID: part.id, field: "text", delta: piece.text }), {
      ...part,
      text: part.text + piece.text,
      ...metadataOf(piece),
    })

  const finishReasoning = Effect.fnUntraced(function* (id: string, noted: Noted = {}) {
    const part = reasoning.get(id)
    if (!part) return
    reasoning.delete(id)
    yield* sessions.updatePart({ ...part, ...metadataOf(noted), time: { start: part.time.start, end: Date.now() } })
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
      if (text) text = yield* grow(text, event)
    }),
    endText: Effect.fnUntraced(function* (event: EventOf<"textEnd">) {
      if (!text) return
      const part = text
      const input = { sessionID, messageID, partID: part.id }
      const output = yield* plugins.trigger("experimental.text.complete", input, { text: part.text })
      yield* sessions.updatePart({ ...ended(part), text: output.text, ...metadataOf(event) })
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
      if (part) reasoning.set(event.id, yield* grow(part, event))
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
