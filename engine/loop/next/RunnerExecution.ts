/** Runs each session with the services of its own location, one run at a time. */
import { Cause, Effect, Layer } from "effect"
import * as PluginInternal from "../../agent/next/PluginInternal.ts"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import { NamedError } from "../../foundation/error/NamedError.ts"
import * as Database from "../../foundation/database/Database.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { registerDisposer } from "../../foundation/instance/instanceRegistry.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { SessionError } from "../../foundation/sessionError.ts"
import * as LocationServiceMap from "../../project/LocationServiceMap.ts"
import { isUnfinished } from "../../session/next/isUnfinished.ts"
import { Moved } from "../../session/next/SessionEvent.ts"
import * as SessionExecution from "../../session/next/SessionExecution.ts"
import * as SessionStore from "../../session/next/SessionStore.ts"
import * as SessionLock from "../../session/SessionLock.ts"
import { runnerTools } from "../../tool/next/runnerTools.ts"
import * as SessionEvent from "../../session/record/sessionEvents.ts"
import * as RunCoordinator from "./RunCoordinator.ts"
import * as SessionRunner from "./SessionRunner.ts"

/** Nobody else asks for what fills the registries that the runner reads. */
const services = LayerNode.group([PluginInternal.node, SessionRunner.node, runnerTools])

export const layer = Layer.effect(
  SessionExecution.Service,
  Effect.gen(function* () {
    const events = yield* EventV2.Service
    const locations = yield* LocationServiceMap.Service
    const store = yield* SessionStore.Service
    const { askToStop, heedStops, hold } = yield* SessionLock.make((yield* Database.Service).db)

    /** Whoever sent the prompt has had an answer long ago, and hears of it this way only. */
    const tell = Effect.fnUntraced(function* (sessionID: SessionID, cause: Cause.Cause<unknown>) {
      const session = Cause.hasInterruptsOnly(cause) ? undefined : yield* store.get(sessionID)
      if (!session) return
      yield* Effect.logError("Failed to drain Session", cause).pipe(Effect.annotateLogs({ sessionID }))
      const error = new NamedError.Unknown({ message: errorMessage(Cause.squash(cause)) }).toObject()
      yield* events.publish(SessionError, { sessionID, error }, { location: session.location })
    })

    /**
     * Another engine that works on the session takes up the prompts from here as well. What it leaves, because it was about
     * to end or has been killed, is done here.
     */
    const drain = (sessionID: SessionID, wanted: boolean): Effect.Effect<void, unknown> =>
      Effect.gen(function* () {
        yield* heedStops(sessionID, interrupt(sessionID))
        const wasFree = yield* hold(sessionID)
        const session = yield* store.get(sessionID)
        if (!session) return yield* Effect.die(new Error(`Session not found: ${sessionID}`))
        const force = wasFree ? wanted : isUnfinished(yield* store.context(sessionID))
        yield* PluginInternal.use
          .ready()
          .pipe(
            Effect.andThen(SessionRunner.use.run({ sessionID, force })),
            Effect.provide(locations.get(session.location, services)),
          )
      }).pipe(
        Effect.scoped,
        Effect.tapCause((cause) => tell(sessionID, cause)),
      )

    const { active, interrupt, run, wake } = yield* RunCoordinator.make({ drain })

    /** Whoever waits there for an answer would wait for ever: the next services know nothing of the question. */
    const endIn = Effect.fnUntraced(function* (directory: string) {
      const endThere = Effect.fnUntraced(function* (sessionID: SessionID) {
        const session = yield* store.get(sessionID)
        if (session?.location.directory === directory) yield* interrupt(sessionID)
      })
      yield* Effect.forEach(yield* active, endThere, { concurrency: "unbounded", discard: true })
    })
    const runPromise = Effect.runPromiseWith(yield* Effect.context<never>())
    const unregister = registerDisposer((directory) => runPromise(endIn(directory)), { endsWork: true })
    yield* Effect.addFinalizer(() => Effect.sync(unregister))
    const scope = yield* Effect.scope
    // The deletion doesn't wait for the run, which may be what deletes.
    const endWithSession = events.listen(({ type, data }) =>
      type === SessionEvent.Deleted.type
        ? Effect.asVoid(Effect.forkIn(interrupt(data["sessionID"]), scope))
        : Effect.void,
    )
    // The run ends in the old directory, and prompts that it hasn't taken up would wait for the next one.
    const followSession = events.listen(({ type, data }) =>
      type === Moved.type
        ? Effect.flatMap(active, (ids) => (ids.has(data["sessionID"]) ? wake(data["sessionID"]) : Effect.void))
        : Effect.void,
    )
    for (const listen of [endWithSession, followSession])
      yield* Effect.asVoid(Effect.acquireRelease(listen, (stop) => stop))
    return SessionExecution.Service.of({
      active,
      interrupt: (sessionID) =>
        Effect.all([askToStop(sessionID), interrupt(sessionID)], { concurrency: "unbounded", discard: true }),
      resume: run,
      wake,
    })
  }),
)

export const node = makeGlobalNode({
  service: SessionExecution.Service,
  layer,
  deps: [Database.node, EventV2.node, LocationServiceMap.node, SessionStore.node],
})
