import { assert, it } from "@effect/vitest"
import { Cause, Deferred, Effect, Exit, Fiber, References, Scope } from "effect"
import { setTimeout } from "node:timers/promises"
import { InstanceRef, WorkspaceRef } from "./InstanceRef.ts"
import { disposeInstance, registerDisposer } from "./instanceRegistry.ts"
import * as InstanceState from "./InstanceState.ts"
import { WorkspaceContext } from "./WorkspaceContext.ts"

const inDirectory = (directory: string) =>
  Effect.provideService(InstanceRef, { directory, worktree: "/", project: { id: "p", worktree: "/" } })

it.effect("one cell per directory, built once and released with its instance", () =>
  Effect.gen(function* () {
    const log: Array<string> = []
    const open = yield* Deferred.make<void>()
    const state = yield* InstanceState.make(({ directory }) =>
      Effect.gen(function* () {
        log.push(`build ${directory}`)
        yield* Effect.addFinalizer(() => Effect.sync(() => log.push(`release ${directory}`)))
        yield* Deferred.await(open)
        return directory.toUpperCase()
      }),
    )
    const read = InstanceState.get(state)
    assert.isFalse(yield* InstanceState.has(state).pipe(inDirectory("/a")))
    const readers = yield* Effect.forkChild(Effect.all([read, read], { concurrency: 2 }).pipe(inDirectory("/a")))
    yield* Effect.yieldNow
    assert.isTrue(yield* InstanceState.has(state).pipe(inDirectory("/a")))
    yield* Deferred.succeed(open, undefined)
    assert.deepStrictEqual(yield* Fiber.join(readers), ["/A", "/A"])
    yield* read.pipe(inDirectory("/b"))

    yield* Effect.promise(() => disposeInstance("/a"))
    yield* read.pipe(inDirectory("/a"))
    assert.deepStrictEqual(log, ["build /a", "build /b", "release /a", "build /a"])
  }),
)

it.effect("a cell that failed keeps failing until it is invalidated", () =>
  Effect.gen(function* () {
    let builds = 0
    const state = yield* InstanceState.make(() =>
      ++builds === 1 ? Effect.fail("locked" as const) : Effect.succeed(builds),
    )
    const read = InstanceState.get(state)
    assert.strictEqual(yield* Effect.flip(read), "locked")
    assert.strictEqual(yield* Effect.flip(read), "locked")
    yield* InstanceState.invalidate(state)
    assert.strictEqual(yield* read, 2)
  }).pipe(inDirectory("/a")),
)

it.effect("a cell knows the workspace of its own reader, not of the request that built the service", () =>
  Effect.gen(function* () {
    const state = yield* InstanceState.make(() => InstanceState.workspaceID).pipe(
      inDirectory("/builder"),
      Effect.provideService(WorkspaceRef, "builder"),
    )
    const read = InstanceState.get(state)
    assert.isUndefined(yield* read.pipe(inDirectory("/a")))
    assert.strictEqual(yield* read.pipe(inDirectory("/b"), Effect.provideService(WorkspaceRef, "reader")), "reader")
  }),
)

it.effect("the cells go with the service that made them", () =>
  Effect.gen(function* () {
    const released: Array<string> = []
    const scope = yield* Scope.make()
    const state = yield* InstanceState.make(({ directory }) =>
      Effect.acquireRelease(Effect.void, () => Effect.sync(() => released.push(directory))),
    ).pipe(Scope.provide(scope))
    yield* InstanceState.get(state)
    yield* Scope.close(scope, Exit.void)
    assert.deepStrictEqual(released, ["/a"])
    const exit = yield* Effect.exit(InstanceState.get(state))
    assert.isTrue(Exit.isFailure(exit) && Cause.hasInterrupts(exit.cause))
  }).pipe(inDirectory("/a")),
)

it.effect("reading outside an instance is a defect", () =>
  Effect.gen(function* () {
    const exit = yield* Effect.exit(InstanceState.directory)
    assert.isTrue(Exit.isFailure(exit) && String(Cause.squash(exit.cause)).includes("InstanceRef not provided"))
  }),
)

it("the workspace of the effect goes before the one of the surrounding callback", async () => {
  const inner = InstanceState.workspaceID.pipe(Effect.provideService(WorkspaceRef, "inner"))
  const found = await WorkspaceContext.provide({
    workspaceID: "outer",
    fn: async () => {
      await setTimeout(1)
      return Promise.all([Effect.runPromise(InstanceState.workspaceID), Effect.runPromise(inner)])
    },
  })
  assert.deepStrictEqual(found, ["outer", "inner"])
  assert.isUndefined(await Effect.runPromise(InstanceState.workspaceID))
  const captured = WorkspaceContext.restore("captured", () => WorkspaceContext.workspaceID)
  assert.strictEqual(captured, "captured")
})

it("a disposer that throws doesn't stop the others", async () => {
  const disposed: Array<string> = []
  const unregister = [
    registerDisposer(() => {
      throw new Error("broken")
    }),
    registerDisposer(async (directory) => void disposed.push(directory)),
  ]
  await disposeInstance("/only-here")
  for (const leave of unregister) leave()
  await disposeInstance("/after")
  assert.deepStrictEqual(disposed, ["/only-here"])
})

it.effect("a cell doesn't keep the call that built it", () =>
  Effect.gen(function* () {
    const state = yield* InstanceState.make(() => Effect.service(References.CurrentStackFrame))
    const call = Effect.fn("call")(() => InstanceState.get(state))
    assert.isUndefined(yield* call())
  }).pipe(inDirectory("/a")),
)
