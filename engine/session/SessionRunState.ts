/** Sees to it that a session answers one prompt or runs one shell command at a time, and says when it does. */
import { Context, Effect, type Latch, Layer, Scope } from "effect"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as BackgroundJob from "./BackgroundJob.ts"
import { cancelBackgroundJobs } from "./cancelBackgroundJobs.ts"
import type { WithParts } from "./record/Message.ts"
import * as SessionEvent from "./record/sessionEvents.ts"
import * as Runner from "./Runner.ts"
import { BusyError } from "./Session.ts"
import * as SessionStatus from "./SessionStatus.ts"

type Work<E> = Effect.Effect<WithParts, E>

/** Who waits for work that is cancelled gets what `onInterrupt` gives. */
export interface Interface {
  readonly assertNotBusy: (sessionID: SessionID) => Effect.Effect<void, BusyError>
  /** Returns when the session's work has ended, and its background jobs. */
  readonly cancel: (sessionID: SessionID) => Effect.Effect<void>
  /** Begins the work, unless a run is going on: its result is the caller's, too. */
  readonly ensureRunning: <E, E2>(sessionID: SessionID, onInterrupt: Work<E2>, work: Work<E>) => Work<E | E2>
  /** A cancellation waits until `ready` is open. */
  readonly startShell: <E, E2>(
    sessionID: SessionID,
    onInterrupt: Work<E2>,
    work: Work<E>,
    ready?: Latch.Latch,
  ) => Work<E | E2 | BusyError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SessionRunState") {}

/** All runs of a session do the same work and can fail in the same ways. */
type SessionRunner = Runner.Runner<WithParts, never>

const cancelAll = (runners: ReadonlyMap<SessionID, SessionRunner>) =>
  Effect.forEach(runners.values(), ({ cancel }) => cancel, { concurrency: "unbounded", discard: true })

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const events = yield* EventV2Bridge.Service
    const jobs = yield* BackgroundJob.Service
    const status = yield* SessionStatus.Service
    const state = yield* InstanceState.make(
      () =>
        Effect.gen(function* () {
          // It closes after `cancelAll`. A scope ends its tasks one after the other, and who waits for one would go on.
          const scope = yield* Scope.fork(yield* Effect.scope)
          const runners = yield* Effect.acquireRelease(
            Effect.sync(() => new Map<SessionID, SessionRunner>()),
            cancelAll,
          )
          // Nobody else stops a run whose session is gone. The removal doesn't wait for it, since it may be a part of it.
          const endWithSession = events.listen(({ type, data }) => {
            const runner = type === SessionEvent.Deleted.type ? runners.get(data.sessionID) : undefined
            return runner ? Effect.asVoid(Effect.forkIn(runner.cancel, scope)) : Effect.void
          })
          yield* Effect.asVoid(Effect.acquireRelease(endWithSession, (stop) => stop))
          return { scope, runners }
        }),
      { endsWork: true },
    )

    /** It stays as long as the instance: a second one would not know what the first one does. */
    const runnerOf = Effect.fn("SessionRunState.runner")(function* (sessionID: SessionID) {
      const { scope, runners } = yield* InstanceState.get(state)
      const runner =
        runners.get(sessionID) ??
        Runner.make<WithParts, never>(scope, {
          onBusy: status.set(sessionID, { type: "busy" }),
          onIdle: status.set(sessionID, { type: "idle" }),
        })
      runners.set(sessionID, runner)
      return runner
    })

    const known = (sessionID: SessionID) => InstanceState.use(state, ({ runners }) => runners.get(sessionID))

    return Service.of({
      assertNotBusy: Effect.fn("SessionRunState.assertNotBusy")(function* (sessionID) {
        if ((yield* known(sessionID))?.isBusy()) return yield* new BusyError({ sessionID })
      }),
      cancel: Effect.fn("SessionRunState.cancel")(function* (sessionID) {
        const runner = yield* known(sessionID)
        // At once, or the run would go on as soon as the jobs that it waits for have ended.
        const run = runner?.isBusy() ? runner.cancel : status.set(sessionID, { type: "idle" })
        yield* Effect.all([run, cancelBackgroundJobs(jobs, sessionID)], { concurrency: "unbounded", discard: true })
      }),
      ensureRunning: Effect.fn("SessionRunState.ensureRunning")(function* (sessionID, onInterrupt, work) {
        const runner = yield* runnerOf(sessionID)
        return yield* Effect.catchTag(runner.ensureRunning(work as Work<never>), "RunnerCancelled", () => onInterrupt)
      }),
      startShell: Effect.fn("SessionRunState.startShell")(function* (sessionID, onInterrupt, work, ready) {
        const runner = yield* runnerOf(sessionID)
        return yield* Effect.catchTags(runner.startShell(work as Work<never>, ready), {
          RunnerCancelled: () => onInterrupt,
          RunnerBusy: () => new BusyError({ sessionID }),
        })
      }),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [EventV2Bridge.node, BackgroundJob.node, SessionStatus.node],
})

export const use = serviceUse(Service)
