/** Sees to it that a session answers one prompt or runs one shell command at a time, and says when it does. */
import { Context, Effect, Fiber, type Latch, Layer, Scope } from "effect"
import * as Database from "../foundation/database/Database.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { arrival, arriving } from "./arrival.ts"
import * as BackgroundJob from "./BackgroundJob.ts"
import { cancelBackgroundJobs } from "./cancelBackgroundJobs.ts"
import type { WithParts } from "./record/Message.ts"
import * as SessionEvent from "./record/sessionEvents.ts"
import * as Runner from "./Runner.ts"
import { BusyError } from "./Session.ts"
import * as SessionLock from "./SessionLock.ts"
import * as SessionStatus from "./SessionStatus.ts"

type Work<E> = Effect.Effect<WithParts, E>

/** Who waits for work that is cancelled gets what `onInterrupt` gives. */
export interface Interface {
  readonly assertNotBusy: (sessionID: SessionID) => Effect.Effect<void, BusyError>
  /** Returns when the session's work has ended, and its background jobs. What came before it doesn't begin any more. */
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
  /** Begins what belongs to a prompt and isn't its run. A cancellation ends it, too. */
  readonly beside: <A, E>(sessionID: SessionID, work: Effect.Effect<A, E>) => Effect.Effect<Fiber.Fiber<A, E>>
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
    const { askToStop, heedStops, hold, tryHold } = yield* SessionLock.make((yield* Database.Service).db)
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
          return { scope, runners, companions: new Map<SessionID, Set<Fiber.Fiber<unknown, unknown>>>() }
        }),
      { endsWork: true },
    )

    const stops = new Map<SessionID, number>()
    const forgetStops = yield* events.listen(({ type, data }) =>
      Effect.sync(() => void (type === SessionEvent.Deleted.type && stops.delete(data.sessionID))),
    )
    yield* Effect.addFinalizer(() => forgetStops)

    /** Whether a stop came after the current request. */
    const stoppedSince = (sessionID: SessionID) =>
      Effect.map(arrival, (place) => () => place < (stops.get(sessionID) ?? 0))

    const endCompanions = Effect.fnUntraced(function* (sessionID: SessionID) {
      const { companions } = yield* InstanceState.get(state)
      yield* Fiber.interruptAll(companions.get(sessionID) ?? [])
    })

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

    const stopHere = Effect.fnUntraced(function* (sessionID: SessionID) {
      stops.set(sessionID, Math.max(yield* arrival, stops.get(sessionID) ?? 0))
      const runner = yield* known(sessionID)
      // At once, or the run would go on as soon as the jobs that it waits for have ended.
      const run = runner?.isBusy() ? runner.cancel : status.set(sessionID, { type: "idle" })
      const others = [cancelBackgroundJobs(jobs, sessionID), endCompanions(sessionID)]
      yield* Effect.all([run, ...others], { concurrency: "unbounded", discard: true })
      // The run may have begun one while it ended.
      yield* endCompanions(sessionID)
    })

    /** When another engine has answered meanwhile, the work finds nothing left to do. */
    const alone = <E>(sessionID: SessionID, work: Work<E>) =>
      Effect.gen(function* () {
        yield* heedStops(sessionID, arriving(stopHere(sessionID)))
        if (!(yield* tryHold(sessionID))) {
          // Only what is busy can be stopped where people see the session.
          yield* status.set(sessionID, { type: "busy" })
          yield* hold(sessionID)
        }
        return yield* work
      }).pipe(Effect.scoped) as Work<never>

    /** A command that waited for another engine couldn't be stopped. */
    const atOnce = <E>(sessionID: SessionID, work: Work<E>) =>
      Effect.gen(function* () {
        yield* heedStops(sessionID, arriving(stopHere(sessionID)))
        if (!(yield* tryHold(sessionID))) return yield* new BusyError({ sessionID })
        return yield* work
      }).pipe(Effect.scoped) as Work<never>

    return Service.of({
      assertNotBusy: Effect.fn("SessionRunState.assertNotBusy")(function* (sessionID) {
        const isOurs = (yield* known(sessionID))?.isBusy()
        if (isOurs || !(yield* Effect.scoped(tryHold(sessionID)))) return yield* new BusyError({ sessionID })
      }),
      cancel: Effect.fn("SessionRunState.cancel")((sessionID) =>
        Effect.all([askToStop(sessionID), stopHere(sessionID)], { concurrency: "unbounded", discard: true }),
      ),
      ensureRunning: Effect.fn("SessionRunState.ensureRunning")(function* (sessionID, onInterrupt, work) {
        const runner = yield* runnerOf(sessionID)
        const result = runner.ensureRunning(alone(sessionID, work), yield* stoppedSince(sessionID))
        return yield* Effect.catchTag(result, "RunnerCancelled", () => onInterrupt)
      }),
      startShell: Effect.fn("SessionRunState.startShell")(function* (sessionID, onInterrupt, work, ready) {
        const runner = yield* runnerOf(sessionID)
        return yield* Effect.catchTags(
          runner.startShell(atOnce(sessionID, work), ready, yield* stoppedSince(sessionID)),
          {
            RunnerCancelled: () => onInterrupt,
            RunnerBusy: () => new BusyError({ sessionID }),
          },
        )
      }),
      beside: Effect.fnUntraced(function* (sessionID, work) {
        const { scope, companions } = yield* InstanceState.get(state)
        const present = companions.get(sessionID) ?? new Set()
        companions.set(sessionID, present)
        const isStopped = yield* stoppedSince(sessionID)
        const unlessStopped = Effect.suspend(() => (isStopped() ? Effect.interrupt : work))
        const fiber = yield* Effect.forkIn(unlessStopped, scope)
        present.add(fiber)
        fiber.addObserver(() => {
          present.delete(fiber)
          if (present.size === 0 && companions.get(sessionID) === present) companions.delete(sessionID)
        })
        return fiber
      }),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Database.node, EventV2Bridge.node, BackgroundJob.node, SessionStatus.node],
})

export const use = serviceUse(Service)
