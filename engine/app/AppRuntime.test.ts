/*
 * Checks that an operation started on the shared runtime from a plain promise callback still sees
 * the instance of the effect around that callback, and reaches a real service of the engine.
 */
import { Effect } from "effect"
import { assert, it } from "vitest"
import * as Global from "../foundation/environment/Global.ts"
import { InstanceRef } from "../foundation/instance/InstanceRef.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as Project from "../project/Project.ts"
import { AppRuntime } from "./AppRuntime.ts"

it("the whole engine runs for callbacks, in the instance that they belong to", async () => {
  await Global.createDirectories()
  const operation = Effect.zip(InstanceState.directory, Project.use.sandboxes(Project.ID.make("nobody")))
  const callback = Effect.promise(() => AppRuntime.runPromise(operation))
  const instance = { directory: "/a", worktree: "/", project: { id: "p", worktree: "/" } }
  // Only the outer effect gets the instance, so "/a" in the result must have come through the
  // callback.
  const found = await Effect.runPromise(Effect.provideService(callback, InstanceRef, instance))
  assert.deepStrictEqual<unknown>(found, ["/a", []])
  // Releases what the runtime has built; nothing can run on it afterwards.
  await AppRuntime.dispose()
})
