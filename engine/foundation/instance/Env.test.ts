import { assert, layer } from "@effect/vitest"
import { Effect } from "effect"
import { InstanceRef } from "./InstanceRef.ts"
import { disposeInstance } from "./instanceRegistry.ts"
import * as LayerNode from "../service/LayerNode.ts"
import * as Env from "./Env.ts"

const inDirectory = (directory: string) =>
  Effect.provideService(InstanceRef, { directory, worktree: "/", project: { id: "p", worktree: "/" } })

layer(LayerNode.compile(Env.node))("an instance's environment", (it) => {
  it.effect("begins as a copy of the process's own and changes for itself alone", () =>
    Effect.gen(function* () {
      const name = "TESSARET_TEST_VARIABLE"
      const read = Env.use.get(name)
      assert.strictEqual(yield* Env.use.get("PATH").pipe(inDirectory("/a")), process.env["PATH"])
      yield* Env.use.set(name, "a").pipe(inDirectory("/a"))
      assert.deepStrictEqual(
        [yield* read.pipe(inDirectory("/a")), yield* read.pipe(inDirectory("/b")), process.env[name]],
        ["a", undefined, undefined],
      )
      yield* Effect.promise(() => disposeInstance("/a"))
      assert.isUndefined(yield* read.pipe(inDirectory("/a")))
    }),
  )
})
