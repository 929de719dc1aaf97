/** The steps of one answer: what each changed in the working tree, and what it used. */
import { Effect, Fiber } from "effect"
import { PartID } from "../../foundation/identifier/PartID.ts"
import type { EventOf } from "../../llm/LLMEvent.ts"
import type * as Snapshot from "../../project/snapshot/Snapshot.ts"
import type { Model } from "../../provider/ProviderV1.ts"
import type { Assistant } from "../../session/record/Message.ts"
import type { PatchPart, StepFinishPart, StepStartPart } from "../../session/record/Part.ts"
import * as Session from "../../session/Session.ts"

interface Services {
  readonly sessions: Session.Interface
  readonly snapshots: Snapshot.Interface
}

export const make = Effect.fnUntraced(function* (
  { sessions, snapshots }: Services,
  { id: messageID, sessionID }: Assistant,
  model: Model,
) {
  const place = () => ({ id: PartID.ascending(), sessionID, messageID })
  // The model is asked meanwhile. No tool runs before the step has begun.
  const first = yield* Effect.forkChild(snapshots.track())
  let next = Fiber.join(first)
  /** The working tree before the current step. */
  let before: string | undefined

  return {
    start: Effect.fnUntraced(function* () {
      before ??= yield* next
      next = snapshots.track()
      return yield* sessions.updatePart<StepStartPart>({ ...place(), type: "step-start", snapshot: before })
    }),

    /** Gives the answer as the step leaves it. */
    finish: Effect.fnUntraced(function* (answer: Assistant, event: EventOf<"stepFinish">) {
      const { reason, usage, providerMetadata: metadata } = event
      const snapshot = yield* snapshots.track()
      if (snapshot === before) before = undefined
      const { cost, tokens } = Session.getUsage({ model, usage: { ...usage }, metadata })
      yield* sessions.updatePart<StepFinishPart>({ ...place(), type: "step-finish", reason, snapshot, tokens, cost })
      return yield* sessions.updateMessage({ ...answer, finish: reason, cost: answer.cost + cost, tokens })
    }),

    /** Notes the files that changed since the step began. */
    storePatch: Effect.fnUntraced(function* () {
      if (!before) return
      const { hash, files } = yield* snapshots.patch(before)
      before = undefined
      if (files.length > 0) yield* sessions.updatePart<PatchPart>({ ...place(), type: "patch", hash, files })
    }),
  }
})
