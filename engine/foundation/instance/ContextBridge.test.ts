import { assert, it } from "@effect/vitest"
import { Deferred, Effect, Fiber } from "effect"
import * as ContextBridge from "./ContextBridge.ts"
import { type InstanceContext, InstanceRef, WorkspaceRef } from "./InstanceRef.ts"
import { WorkspaceContext } from "./WorkspaceContext.ts"

const instance: InstanceContext = { directory: "/a", worktree: "/", project: { id: "p", worktree: "/" } }
const inRequest = <A, E, R>(effect: Effect.Effect<A, E, R>) =>
  effect.pipe(Effect.provideService(InstanceRef, instance), Effect.provideService(WorkspaceRef, "wrk_1"))

const surroundings = Effect.gen(function* () {
  return [(yield* InstanceRef)?.directory, yield* WorkspaceRef, WorkspaceContext.workspaceID]
})

it.effect("what is started through a bridge belongs to the request that made it", () =>
  Effect.gen(function* () {
    const bridge = yield* inRequest(ContextBridge.make())
    const expected = ["/a", "wrk_1", "wrk_1"]
    assert.deepStrictEqual(yield* Effect.promise(() => bridge.promise(surroundings)), expected)
    assert.deepStrictEqual(yield* Fiber.join(bridge.fork(surroundings)), expected)
    assert.deepStrictEqual(yield* bridge.run(surroundings), expected)
    const callback = bridge.bind((word: string) => ({ word, ...ContextBridge.captureSync() }))
    const called = yield* Effect.promise(
      () => new Promise((resolve) => setTimeout(() => resolve(callback("later")), 1)),
    )
    assert.deepStrictEqual(called, { word: "later", instance, workspace: "wrk_1" })
    assert.deepStrictEqual(yield* surroundings, [undefined, undefined, undefined])
  }),
)

it.effect("failures arrive as they are", () =>
  Effect.gen(function* () {
    const bridge = yield* ContextBridge.make()
    const error = new Error("no")
    const rejected = bridge.promise(Effect.fail(error)).catch((reason: unknown) => reason)
    assert.strictEqual(yield* Effect.promise(() => rejected), error)
    assert.strictEqual(yield* Effect.flip(bridge.run(Effect.fail(error))), error)
    assert.strictEqual(yield* Effect.flip(ContextBridge.fromPromise(() => Promise.reject(error))), error)
    const broken = bridge.bind(() => {
      throw error
    })
    assert.throws(broken, error)
  }),
)

it.effect("work goes on when its waiter is interrupted", () =>
  Effect.gen(function* () {
    const bridge = yield* ContextBridge.make()
    const gate = yield* Deferred.make<void>()
    const done = yield* Deferred.make<string>()
    const work = Effect.andThen(Deferred.await(gate), Deferred.succeed(done, "done"))
    const waiter = yield* Effect.forkChild(bridge.run(work), { startImmediately: true })
    yield* Fiber.interrupt(waiter)
    yield* Deferred.succeed(gate, undefined)
    assert.strictEqual(yield* Deferred.await(done), "done")
  }),
)

it("the surrounding callback's workspace goes first for what is attached, the task's for what is captured", () => {
  const both = Effect.sync(() => [
    Effect.runSync(Effect.map(ContextBridge.attach(WorkspaceRef), String)),
    ContextBridge.captureSync().workspace,
  ])
  const found = WorkspaceContext.restore("outer", () => Effect.runSync(inRequest(both)))
  assert.deepStrictEqual(found, ["outer", "wrk_1"])
})

it("an operation without anything to attach stays the same", () => {
  assert.strictEqual(ContextBridge.attachWith(surroundings, {}), surroundings)
})
