/** Which files each turn of a conversation changed. */
import { Context, Effect, Layer, Schema } from "effect"
import * as Config from "../config/Config.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import * as KeyedMutex from "../foundation/lock/KeyedMutex.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import type { FileDiff } from "../git/FileDiff.ts"
import * as Snapshot from "../project/snapshot/Snapshot.ts"
import type { WithParts } from "../session/record/Message.ts"
import * as Session from "../session/Session.ts"
import { inTurn } from "./inTurn.ts"

export const DiffInput = Schema.Struct({ sessionID: SessionID, messageID: optionalOmitted(MessageID) })
export type DiffInput = typeof DiffInput.Type

export interface Interface {
  /** Notes on a user's message what the answers to it changed. To be called when the turn has ended. */
  readonly summarize: (input: { readonly sessionID: SessionID; readonly messageID: MessageID }) => Effect.Effect<void>
  /** What was noted on a user's message. */
  readonly diff: (input: DiffInput) => Effect.Effect<ReadonlyArray<FileDiff>>
  /** What changed between the first and the last step of these messages. */
  readonly computeDiff: (input: {
    readonly messages: ReadonlyArray<WithParts>
  }) => Effect.Effect<ReadonlyArray<FileDiff>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SessionSummary") {}

/** In characters. The difference of a larger one is left out, as that of a binary file; its lines still count. */
const LARGEST_PATCH = 100_000

const withinLimit = (diff: FileDiff): FileDiff => (diff.patch.length > LARGEST_PATCH ? { ...diff, patch: "" } : diff)

const snapshotsOf = (messages: ReadonlyArray<WithParts>, type: "step-start" | "step-finish") =>
  messages.flatMap(({ parts }) =>
    parts.flatMap((part) => (part.type === type && "snapshot" in part ? part.snapshot || [] : [])),
  )

const isOfTurn =
  (messageID: MessageID) =>
  ({ info }: WithParts) =>
    info.id === messageID || (info.role === "assistant" && info.parentID === messageID)

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const events = yield* EventV2Bridge.Service
    const sessions = yield* Session.Service
    const snapshots = yield* Snapshot.Service
    /** The summary of a later step must not give way to that of an earlier one. */
    const turns = KeyedMutex.makeUnsafe<MessageID>()

    const userMessage = Effect.fnUntraced(function* (sessionID: SessionID, messageID: MessageID) {
      const found = sessions.findMessage(sessionID, ({ info }) => info.id === messageID)
      const message = yield* Effect.orElseSucceed(found, () => undefined)
      return message?.info.role === "user" ? message.info : undefined
    })

    const changesSince = Effect.fnUntraced(function* (messages: ReadonlyArray<WithParts>, to: string | undefined) {
      const [from] = snapshotsOf(messages, "step-start")
      if (from === undefined || to === undefined) return []
      return (yield* snapshots.diffFull(from, to)).map(withinLimit)
    })

    const computeDiff: Interface["computeDiff"] = Effect.fn("SessionSummary.computeDiff")(({ messages }) =>
      changesSince(messages, snapshotsOf(messages, "step-finish").at(-1)),
    )

    /** A turn that has just ended. What its last step did counts, too, if it was stopped. */
    const changesOf = Effect.fnUntraced(function* (turn: ReadonlyArray<WithParts>) {
      const last = turn
        .flatMap(({ parts }) => parts)
        .findLast(({ type }) => type === "step-start" || type === "step-finish")
      if (last?.type !== "step-start") return yield* computeDiff({ messages: turn })
      return yield* changesSince(turn, yield* snapshots.track())
    })

    /** The message may have changed or gone while the files were compared. */
    const note = Effect.fnUntraced(function* (
      sessionID: SessionID,
      messageID: MessageID,
      diffs: ReadonlyArray<FileDiff>,
    ) {
      const message = yield* userMessage(sessionID, messageID)
      if (message) yield* sessions.updateMessage({ ...message, summary: { ...message.summary, diffs } })
    })

    return Service.of({
      computeDiff,

      summarize: Effect.fn("SessionSummary.summarize")(function* ({ sessionID, messageID }) {
        yield* sessions.setSummary({ sessionID, summary: { additions: 0, deletions: 0, files: 0 } })
        yield* events.publish(Session.Event.Diff, { sessionID, diff: [] })
        if ((yield* config.get()).snapshot === false || !(yield* userMessage(sessionID, messageID))) return
        yield* turns.withLock(messageID)(
          Effect.gen(function* () {
            const messages = yield* Effect.orDie(sessions.messages({ sessionID }))
            const diffs = yield* changesOf(messages.filter(isOfTurn(messageID)))
            yield* inTurn(sessionID)(note(sessionID, messageID, diffs))
          }),
        )
      }),

      diff: Effect.fn("SessionSummary.diff")(function* ({ sessionID, messageID }) {
        const message = messageID === undefined ? undefined : yield* userMessage(sessionID, messageID)
        return message?.summary?.diffs ?? []
      }),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, EventV2Bridge.node, Session.node, Snapshot.node],
})

export const use = serviceUse(Service)
