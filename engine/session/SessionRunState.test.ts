/*
 * Drives the run state of a session with work that waits at a gate, so that each test decides when
 * a run goes on or ends. Callers are forked and left alone until they wait; then the test
 * finishes, cancels or disposes, and compares what the callers got with the order of entries in a
 * log. Where a test listens for status events, these go into the same log, which shows how they
 * fall between the steps of the work.
 */
import { assert, layer } from "@effect/vitest"
import { Deferred, Effect, Fiber, Latch } from "effect"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import { InstanceRef } from "../foundation/instance/InstanceRef.ts"
import { disposeInstance } from "../foundation/instance/instanceRegistry.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { inDirectory, withEvents } from "../permission/testing/inDirectory.ts"
import { arriving } from "./arrival.ts"
import * as BackgroundJob from "./BackgroundJob.ts"
import type { WithParts } from "./record/Message.ts"
import { BusyError } from "./Session.ts"
import * as SessionRunState from "./SessionRunState.ts"
import * as SessionStatus from "./SessionStatus.ts"

const { assertNotBusy, cancel, ensureRunning, startShell } = SessionRunState.use

const session = SessionID.make("ses_1")

/** What work gives is a message; here its name is enough. */
const message = (name: string) => name as unknown as WithParts
/**
 * Passed as `onInterrupt`, so a caller that gets this message was cancelled.
 */
const cancelled = Effect.succeed(message("cancelled"))

/** Work that ends when it is told to, and writes down how far it came. */
const work = (log: Array<string>, name: string) => {
  // A gate that is opened early stays open, so a test can call `finish` before the work has begun.
  const gate = Deferred.makeUnsafe<void>()
  const note = (event: string) => Effect.sync(() => void log.push(`${name} ${event}`))
  // The end is noted on interruption, too, but the message is given only when the gate was opened.
  const effect = note("begins").pipe(
    Effect.andThen(Deferred.await(gate)),
    // Cleaning up takes a while.
    Effect.ensuring(Effect.andThen(Effect.yieldNow, note("ends"))),
    Effect.as(message(name)),
  )
  return { effect, finish: Deferred.succeed(gate, undefined) }
}

const run = ({ effect }: ReturnType<typeof work>) => fork(ensureRunning(session, cancelled, effect))
const shell = ({ effect }: ReturnType<typeof work>, ready?: Latch.Latch) =>
  fork(startShell(session, cancelled, effect, ready))

/** Goes on once the effect waits. */
const fork = <A, E, R>(effect: Effect.Effect<A, E, R>) =>
  Effect.forkChild(effect, { startImmediately: true }).pipe(Effect.tap(() => settled))
/**
 * Yields often enough for forked fibers to reach their next wait, without any time passing.
 */
const settled = Effect.repeat(Effect.yieldNow, { times: 20 })

/**
 * Going idle leaves two entries, "idle" from the status and then "session.idle". The listener goes
 * with the scope, so a test that uses this has to be scoped.
 */
const heard = Effect.fnUntraced(function* (log: Array<string>) {
  const stop = yield* EventV2Bridge.use.listen(({ type, data }) =>
    Effect.sync(() => void log.push(type === "session.idle" ? type : data.status.type)),
  )
  yield* Effect.addFinalizer(() => stop)
})

layer(withEvents([SessionRunState.node, SessionStatus.node, BackgroundJob.node]))("a session", (it) => {
  it.effect("does one run at a time, and everybody who asks meanwhile gets its result", () =>
    Effect.gen(function* () {
      const log: Array<string> = []
      const [first, second] = [work(log, "first"), work(log, "second")]
      const callers = [yield* run(first), yield* run(second)]
      assert.strictEqual((yield* Effect.flip(assertNotBusy(session))).sessionID, session)
      assert.instanceOf(yield* Effect.flip(startShell(session, cancelled, second.effect)), BusyError)
      // Callers only wait for the run, so it goes on when one of them leaves.
      yield* Fiber.interrupt(yield* run(second))
      yield* first.finish
      assert.deepStrictEqual(yield* Fiber.joinAll(callers), [message("first"), message("first")])
      // The second work never began, although its caller got a result.
      assert.deepStrictEqual(log, ["first begins", "first ends"])
      yield* assertNotBusy(session)
    }).pipe(inDirectory),
  )

  it.effect("answers prompts when its shell command has ended, without being idle in between", () =>
    Effect.gen(function* () {
      const log: Array<string> = []
      yield* heard(log)
      const [command, first, second] = [work(log, "shell"), work(log, "first"), work(log, "second")]
      // The shell command is no run that a prompt could share, so the first prompt waits for its
      // end and the second one joins the first.
      const callers = [yield* shell(command), yield* run(first), yield* run(second)]
      yield* command.finish
      yield* first.finish
      assert.deepStrictEqual(yield* Fiber.joinAll(callers), ["shell", "first", "first"].map(message))
      // A single "busy" covers the whole turn, and nothing says "idle" between the end of the
      // command and the beginning of the prompt's work.
      const turn = ["busy", "shell begins", "shell ends", "first begins", "first ends", "idle", "session.idle"]
      assert.deepStrictEqual(log, turn)
    }).pipe(inDirectory, Effect.scoped),
  )

  it.effect("is busy until cancelled work has ended, and then answers what was asked meanwhile", () =>
    Effect.gen(function* () {
      const log: Array<string> = []
      const cleaned = yield* Deferred.make<void>()
      // Its cleanup hangs until `cleaned` is done, which keeps the session in the middle of a
      // cancellation while the next prompt comes in.
      const first = Effect.never.pipe(
        Effect.ensuring(
          Effect.andThen(
            Deferred.await(cleaned),
            Effect.sync(() => log.push("first ends")),
          ),
        ),
      )
      const caller = yield* fork(ensureRunning(session, cancelled, first))
      const cancelling = yield* fork(cancel(session))
      const second = work(log, "second")
      const later = yield* run(second)
      // The gate is open before the second work begins, so only the cleanup of the first can hold
      // it up.
      yield* second.finish
      yield* Deferred.succeed(cleaned, undefined)
      assert.deepStrictEqual(yield* Fiber.joinAll([caller, later]), [message("cancelled"), message("second")])
      yield* Fiber.join(cancelling)
      assert.deepStrictEqual(log, ["first ends", "second begins", "second ends"])
    }).pipe(inDirectory),
  )

  it.effect("stops a shell command once that does no harm, and never begins what waited for it", () =>
    Effect.gen(function* () {
      const log: Array<string> = []
      const ready = yield* Latch.make()
      const callers = [yield* shell(work(log, "shell"), ready), yield* run(work(log, "first"))]
      const cancelling = yield* fork(cancel(session))
      // The latch is still closed, so the cancellation waits and the command hasn't been
      // interrupted.
      assert.deepStrictEqual(log, ["shell begins"])
      yield* ready.open
      yield* Fiber.join(cancelling)
      assert.deepStrictEqual(yield* Fiber.joinAll(callers), [message("cancelled"), message("cancelled")])
      assert.deepStrictEqual(log, ["shell begins", "shell ends"])
    }).pipe(inDirectory),
  )

  it.effect("doesn't do what was asked for before a stop, and does what is asked for afterwards", () =>
    Effect.gen(function* () {
      const log: Array<string> = []
      const [late, command, later] = [work(log, "late"), work(log, "shell"), work(log, "later")]
      // The outer `arriving` gives the requests an earlier place than the stop inside. With places
      // 1 and 2, the stop records 2, and 1 < 2 cancels both. A request that arrives afterwards at
      // 3 isn't below 2, and runs.
      const stopped = Effect.gen(function* () {
        yield* arriving(cancel(session))
        return [
          yield* ensureRunning(session, cancelled, late.effect),
          yield* startShell(session, cancelled, command.effect),
        ]
      })
      assert.deepStrictEqual(yield* arriving(stopped), [message("cancelled"), message("cancelled")])
      assert.notInclude(log, "late begins")
      yield* later.finish
      assert.strictEqual(yield* arriving(ensureRunning(session, cancelled, later.effect)), message("later"))
    }).pipe(inDirectory),
  )

  it.effect("stops a shell command whose caller has gone", () =>
    Effect.gen(function* () {
      const log: Array<string> = []
      // Unlike a prompt's run, a command ends with its caller, and the interruption returns only
      // after the cleanup.
      yield* Fiber.interrupt(yield* shell(work(log, "shell")))
      assert.deepStrictEqual(log, ["shell begins", "shell ends"])
      yield* assertNotBusy(session)
    }).pipe(inDirectory),
  )

  it.effect("is idle before anybody learns that its work failed", () =>
    Effect.gen(function* () {
      const log: Array<string> = []
      yield* heard(log)
      yield* Effect.flip(ensureRunning(session, cancelled, Effect.fail("broken")))
      // A prompt's run doesn't say "busy" by itself here; its work does that, as `again` does in
      // the next test.
      assert.deepStrictEqual(log, ["idle", "session.idle"])
      yield* cancel(session)
      // Cancelling an idle session sets it to idle once more, which adds two entries to the two
      // above.
      assert.lengthOf(log, 4)
    }).pipe(inDirectory, Effect.scoped),
  )

  it.effect("can begin its next turn as soon as it says that it is idle", () =>
    Effect.gen(function* () {
      const log: Array<string> = []
      const next = yield* Deferred.make<Fiber.Fiber<unknown>>()
      const again = Effect.andThen(SessionStatus.use.set(session, { type: "busy" }), Effect.succeed(message("second")))
      const services = yield* Effect.context<SessionRunState.Service | SessionStatus.Service>()
      const stop = yield* EventV2Bridge.use.listen(({ type, data }) =>
        Effect.gen(function* () {
          log.push(type === "session.idle" ? type : data.status.type)
          // Only the first "idle" begins another turn. Without this, each later event would begin
          // one, too.
          if (log.length > 1) return
          const work = Effect.provideContext(again, services)
          // Detached, so that the listener returns without waiting for the new run, and the first
          // run can finish its own end.
          yield* Deferred.succeed(next, yield* Effect.forkDetach(Effect.exit(ensureRunning(session, cancelled, work))))
        }).pipe(Effect.provideContext(services)),
      )
      yield* ensureRunning(session, cancelled, Effect.succeed(message("first")))
      yield* Fiber.join(yield* Deferred.await(next))
      yield* stop
      assert.deepStrictEqual(log, ["idle", "session.idle", "busy", "idle", "session.idle"])
      // An idle session has no entry in the list.
      assert.strictEqual((yield* SessionStatus.use.list()).size, 0)
    }).pipe(inDirectory),
  )

  it.effect("cancels the background jobs below it, however deep, and no others", () =>
    Effect.gen(function* () {
      const start = (id: string, metadata: object) =>
        BackgroundJob.use.start({ id, type: "task", metadata: { ...metadata }, run: Effect.never })
      // The grandchild starts before its parent, so the search can't rely on the order of the
      // jobs. "ses_5" hangs below "ses_4", which has no tie to the cancelled session.
      yield* start("ses_3", { sessionId: "ses_3", parentSessionId: "ses_2" })
      yield* start("ses_2", { sessionId: "ses_2", parentSessionId: session })
      yield* start("ses_5", { sessionId: "ses_5", parentSessionId: "ses_4" })
      yield* cancel(session)
      const jobs = yield* BackgroundJob.use.list()
      assert.deepStrictEqual(
        jobs.filter(({ status }) => status === "running").map(({ id }) => id),
        ["ses_5"],
      )
    }).pipe(inDirectory),
  )

  it.effect("ends its work with the instance", () =>
    Effect.gen(function* () {
      const log: Array<string> = []
      const callers = [yield* shell(work(log, "shell")), yield* run(work(log, "first"))]
      const { directory } = (yield* InstanceRef)!
      yield* Effect.promise(() => disposeInstance(directory))
      // The callers get the answer for cancelled work and aren't interrupted themselves. The
      // prompt that waited for the command never begins.
      assert.deepStrictEqual(yield* Fiber.joinAll(callers), [message("cancelled"), message("cancelled")])
      assert.deepStrictEqual(log, ["shell begins", "shell ends"])
    }).pipe(inDirectory),
  )

  it.effect("stops together with the others when the instance goes, not one after the other", () =>
    Effect.gen(function* () {
      const told = Deferred.makeUnsafe<void>()
      const first = Effect.ensuring(Effect.never, Deferred.succeed(told, undefined))
      // This cleanup can end only after that of the first run has begun. If runs were stopped one
      // by one, starting with this one, the disposal would never return, so its return is all that
      // the test needs.
      const second = Effect.ensuring(Effect.never, Deferred.await(told))
      yield* fork(ensureRunning(session, cancelled, first))
      yield* fork(ensureRunning(SessionID.make("ses_2"), cancelled, second))
      const directory = yield* InstanceState.directory
      yield* Effect.promise(() => disposeInstance(directory))
    }).pipe(inDirectory),
  )

  it.effect("still finds what its last steps need when the instance goes, and leaves none of that behind", () =>
    Effect.gen(function* () {
      const directory = yield* InstanceState.directory
      let built = 0
      const needed = yield* InstanceState.make(() => Effect.sync(() => ++built))
      yield* InstanceState.get(needed)
      // Runs while the run is being stopped, and asks for the state only after many yields, to
      // give a disposal that doesn't wait the time to drop it.
      const lastSteps = Effect.andThen(settled, InstanceState.get(needed))
      yield* fork(ensureRunning(session, cancelled, Effect.ensuring(Effect.never, lastSteps)))
      yield* Effect.promise(() => disposeInstance(directory))
      // If the state had been dropped before the last steps, they would have built it again and
      // the count would be 2.
      assert.strictEqual(built, 1)
      assert.isFalse(yield* InstanceState.has(needed))
    }).pipe(inDirectory),
  )
})
