import { assert, it } from "@effect/vitest"
import { Deferred, Effect, Fiber } from "effect"
import * as KeyedMutex from "./KeyedMutex.ts"

it.effect("work under one key waits for its turn, work under another doesn't", () =>
  Effect.gen(function* () {
    const mutex = KeyedMutex.makeUnsafe()
    const log: Array<string> = []
    const open = yield* Deferred.make<void>()
    const work = (key: string, name: string) =>
      Effect.sync(() => log.push(`${name} starts`)).pipe(
        Effect.andThen(Deferred.await(open)),
        Effect.andThen(Effect.sync(() => log.push(`${name} ends`))),
        mutex.withLock(key),
        Effect.forkChild({ startImmediately: true }),
      )
    const fibers = [yield* work("a", "first"), yield* work("a", "second"), yield* work("b", "other")]
    assert.deepStrictEqual(log, ["first starts", "other starts"])
    assert.strictEqual(yield* mutex.size, 2)
    yield* Deferred.succeed(open, undefined)
    yield* Fiber.joinAll(fibers)
    assert.isAbove(log.indexOf("second starts"), log.indexOf("first ends"))
    assert.strictEqual(yield* mutex.size, 0)
  }),
)

it.effect("a key is forgotten however its users go: by failure, or interrupted while they wait", () =>
  Effect.gen(function* () {
    const mutex = KeyedMutex.makeUnsafe()
    const open = yield* Deferred.make<never, string>()
    const holder = yield* Effect.forkChild(mutex.withLock("a")(Deferred.await(open)), { startImmediately: true })
    const waiting = yield* Effect.forkChild(mutex.withLock("a")(Effect.die("must not run")), { startImmediately: true })
    yield* Fiber.interrupt(waiting)
    assert.strictEqual(yield* mutex.size, 1)
    yield* Deferred.fail(open, "gone")
    assert.strictEqual(yield* Effect.flip(Fiber.join(holder)), "gone")
    assert.strictEqual(yield* mutex.size, 0)
  }),
)
