/*
 * Runs prompts through `SessionRunState` while a second `SessionLock` on the same database plays
 * another engine. Scopes stand for that engine's work: closing one lets go of the session it
 * holds. The tests run on the real clock, so the sleeps and limits in them are true milliseconds,
 * and each gets its own database file.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Exit, Fiber, Latch, Layer, Logger, Scope } from "effect"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import * as Database from "../foundation/database/Database.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import { temporaryFolder } from "../git/testing/TestRepository.ts"
import { inDirectory, withEvents } from "../permission/testing/inDirectory.ts"
import type { WithParts } from "./record/Message.ts"
import * as SessionLock from "./SessionLock.ts"
import * as SessionRunState from "./SessionRunState.ts"
import * as SessionStatus from "./SessionStatus.ts"

const session = SessionID.make("ses_1")

/** What work gives is a message; here its name is enough. */
const message = (name: string) => Effect.succeed(name as unknown as WithParts)
/**
 * A description that can be run many times. It gives "answered" when the work gets done and
 * "stopped" when it is cancelled.
 */
const prompt = SessionRunState.use.ensureRunning(session, message("stopped"), message("answered"))

/**
 * The folder is created while the layer is built, so no lock or row passes from one test to the
 * next.
 */
const withFile = Layer.unwrap(
  Effect.map(temporaryFolder, (folder) =>
    withEvents(
      [Database.node, SessionRunState.node, SessionStatus.node],
      [Database.node, Database.layerFromPath(join(folder, "engine.db"))],
    ),
  ),
)

it.live("a prompt that waits for another engine is seen, can be stopped, and is answered once that is done", () =>
  Effect.gen(function* () {
    const other = yield* SessionLock.make((yield* Database.Service).db)
    const otherWork = yield* Scope.make()
    assert.isTrue(yield* Scope.provide(other.hold(session), otherWork))
    // Also run twice. It returns only once the status is busy, so the steps after it meet a prompt
    // that is already waiting.
    const wait = Effect.forkChild(prompt, { startImmediately: true }).pipe(
      Effect.tap(() => Effect.repeat(SessionStatus.use.get(session), { until: ({ type }) => type === "busy" })),
    )
    const stopped = yield* wait
    yield* SessionRunState.use.cancel(session)
    assert.deepStrictEqual<unknown>(yield* Fiber.join(stopped), "stopped")
    assert.deepStrictEqual(yield* SessionStatus.use.get(session), { type: "idle" })
    const answered = yield* wait
    // Only now can the second prompt get the session, since the other engine held it through the
    // first one, too.
    yield* Scope.close(otherWork, Exit.void)
    assert.deepStrictEqual<unknown>(yield* Fiber.join(answered), "answered")
  }).pipe(inDirectory, Effect.provide(withFile)),
)

it.live("a stop reaches the engine that works on the session", () =>
  Effect.gen(function* () {
    const other = yield* SessionLock.make((yield* Database.Service).db)
    const begun = yield* Latch.make()
    const endless = Effect.andThen(begun.open, Effect.never)
    const ours = yield* Effect.forkChild(SessionRunState.use.ensureRunning(session, message("stopped"), endless))
    // Makes sure that the stop meets running work and not a prompt that has yet to begin.
    yield* begun.await
    yield* Effect.sleep(100)
    yield* other.askToStop(session)
    assert.deepStrictEqual<unknown>(yield* Fiber.join(ours), "stopped")

    const otherWork = yield* Scope.make()
    // Now the roles are swapped: the other engine holds the session and answers a stop by closing
    // its scope, which releases the hold.
    yield* Scope.provide(other.heedStops(session, Scope.close(otherWork, Exit.void)), otherWork)
    yield* Scope.provide(other.hold(session), otherWork)
    yield* SessionRunState.use.cancel(session)
    // Fails if the other engine still held the session after `cancel` returned.
    yield* SessionRunState.use.assertNotBusy(session)
  }).pipe(Effect.scoped, inDirectory, Effect.provide(withFile)),
)

it.live("a stop leaves the prompt alone that follows it at once", () =>
  Effect.gen(function* () {
    const begun = yield* Latch.make()
    const endless = Effect.andThen(begun.open, Effect.never)
    const stopped = yield* Effect.forkChild(SessionRunState.use.ensureRunning(session, message("stopped"), endless))
    yield* begun.await
    // Needs 300 ms to end once interrupted, which keeps the stop under way while the next prompt
    // arrives.
    yield* SessionRunState.use.beside(
      session,
      Effect.onInterrupt(Effect.never, () => Effect.sleep(300)),
    )
    yield* Effect.sleep(50)
    // Started immediately so that the stop is under way before the next prompt is forked.
    const stop = yield* Effect.forkChild(SessionRunState.use.cancel(session), { startImmediately: true })
    // Outlasts the 300 ms of cleaning up, so a stop that caught this prompt as well would show as
    // "stopped".
    const long = Effect.andThen(Effect.sleep(1000), message("answered"))
    const next = yield* Effect.forkChild(SessionRunState.use.ensureRunning(session, message("stopped"), long))
    yield* Fiber.join(stop)
    assert.deepStrictEqual<unknown>(yield* Fiber.join(stopped), "stopped")
    assert.deepStrictEqual<unknown>(yield* Fiber.join(next), "answered")
  }).pipe(inDirectory, Effect.provide(withFile)),
)

it.live("prompts are answered though nothing can be written beside the database", () =>
  Effect.gen(function* () {
    const { db } = yield* Database.Service
    const main = yield* db.get<{ readonly file: string }>("SELECT file FROM pragma_database_list WHERE name = 'main'")
    // A plain file now takes this name, so no folder can be created under it.
    writeFileSync(`${main!.file}-sessions`, "")
    assert.deepStrictEqual<unknown>(yield* prompt, "answered")
    yield* SessionRunState.use.assertNotBusy(session)
  }).pipe(inDirectory, Effect.provide([withFile, Logger.layer([])])),
)

it.live("prompts of one engine don't wait for each other's locks", () =>
  Effect.gen(function* () {
    const begun = performance.now()
    yield* Effect.repeat(prompt, { times: 50 })
    // The prompt runs 51 times, once and then 50 repeats. A wait of 100 ms in each would take 5100
    // ms and break the limit of 5000.
    assert.isBelow(performance.now() - begun, 50 * 100)
  }).pipe(inDirectory, Effect.provide(withFile)),
)
