import { assert, it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber } from "effect"
import * as RunCoordinator from "./RunCoordinator.ts"

/** Drains that end when they are told to. */
const machine = Effect.gen(function* () {
  const begun: Array<{ readonly force: boolean; readonly end: Deferred.Deferred<void, string> }> = []
  const coordinator = yield* RunCoordinator.make({
    drain: (_: string, force) =>
      Effect.suspend(() => {
        const end = Deferred.makeUnsafe<void, string>()
        begun.push({ force, end })
        return Deferred.await(end)
      }),
  })
  const settled = Effect.gen(function* () {
    for (let turn = 0; turn < 20; turn++) yield* Effect.yieldNow
  })
  const end = (index: number, outcome: Exit.Exit<void, string> = Exit.void) =>
    Effect.andThen(Deferred.done(begun[index]!.end, outcome), settled)
  const forces = () => begun.map(({ force }) => force)
  return { ...coordinator, settled, end, forces }
})

it.effect("wakes during a drain start one successor, for which everybody waits who joined", () =>
  Effect.gen(function* () {
    const { run, wake, settled, end, forces, active } = yield* machine
    yield* wake("a")
    yield* settled
    const joined = yield* Effect.forkChild(run("a"), { startImmediately: true })
    yield* Effect.all([wake("a"), wake("a")])
    yield* end(0)
    assert.deepStrictEqual(forces(), [false, false])
    assert.isUndefined(joined.pollUnsafe())
    assert.deepStrictEqual([...(yield* active)], ["a"])
    yield* end(1)
    assert.deepStrictEqual(joined.pollUnsafe(), Exit.void)
    assert.deepStrictEqual([...(yield* active)], [])

    yield* Effect.forkChild(run("a"), { startImmediately: true })
    yield* settled
    assert.deepStrictEqual(forces(), [false, false, true])
  }),
)

it.effect("a failure reaches those who waited, and what came in meanwhile is taken up all the same", () =>
  Effect.gen(function* () {
    const { run, wake, settled, end, forces, active } = yield* machine
    const waiting = yield* Effect.forkChild(run("a"), { startImmediately: true })
    yield* settled
    yield* wake("a")
    yield* end(0, Exit.fail("broken"))
    assert.deepStrictEqual(yield* Fiber.await(waiting), Exit.fail("broken"))
    assert.deepStrictEqual(forces(), [true, false])
    yield* end(1)
    assert.deepStrictEqual([...(yield* active)], [])
  }),
)

it.effect("an interruption ends the drain before it returns, and a later wake starts another", () =>
  Effect.gen(function* () {
    const { run, wake, settled, interrupt, forces, active } = yield* machine
    yield* interrupt("a")
    const waiting = yield* Effect.forkChild(run("a"), { startImmediately: true })
    yield* settled
    yield* wake("a")
    yield* interrupt("a")
    assert.deepStrictEqual([...(yield* active)], [])
    assert.isTrue(Exit.hasInterrupts(yield* Fiber.await(waiting)))
    yield* wake("a")
    yield* settled
    assert.deepStrictEqual(forces(), [true, false])
    // A drain can be stopped before it has begun.
    yield* wake("b")
    yield* interrupt("b")
    assert.deepStrictEqual([...(yield* active)], ["a"])
  }),
)
