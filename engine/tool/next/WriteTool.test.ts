import { execFileSync } from "node:child_process"
import { symlinkSync } from "node:fs"
import { join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { fileLocks } from "../../file/fileLocks.ts"
import { BlockedError, CorrectedError, DeclinedError } from "../../permission/next/PermissionV2.ts"
import * as EditTool from "./EditTool.ts"
import { runnerCalls } from "./testing/runnerCalls.ts"
import * as ToolAccess from "./ToolAccess.ts"
import * as WriteTool from "./WriteTool.ts"

const refused = (path: string) => ({ result: { type: "error", value: `Unable to write ${path}` } }) as const

describe("the write tool", () => {
  it.effect("writes into the location, and asks first for what lies outside", () =>
    Effect.gen(function* () {
      const { call, wishes, asked, caller, read, root } = yield* runnerCalls([WriteTool.node], { "a.txt": "\ufeffold" })
      const { output } = yield* call("write", { path: "a.txt", content: "new" })
      assert.strictEqual(read("a.txt"), "\ufeffnew")
      const target = join(root, "a.txt")
      assert.deepStrictEqual(output?.structured, { operation: "write", target, resource: "a.txt", existed: true })
      const { assistantMessageID: messageID, sessionID, agent } = caller
      const source = { type: "tool", messageID, callID: "call" } as const
      assert.deepInclude(asked[0], { sessionID, agent, source, save: ["*"] })

      const outside = join(root, "../new/b.txt")
      yield* call("write", { path: outside, content: "b" })
      assert.strictEqual(read("../new/b.txt"), "b")
      assert.deepStrictEqual(wishes().slice(1), [
        ["external_directory", join(root, "../*")],
        ["edit", outside],
      ])

      symlinkSync(join(root, ".."), join(root, "out"))
      for (const path of ["../c.txt", "out/c.txt", "a.txt/c"])
        assert.deepStrictEqual(yield* call("write", { path, content: "" }), refused(path))
      assert.lengthOf(asked, 3)
    }),
  )

  it.effect("leaves files alone that it may not touch, and lets a refusal without a word pass", () =>
    Effect.gen(function* () {
      const answers = [new BlockedError({ rules: [] }), new CorrectedError({ feedback: "No" })]
      const answer = () => answers.shift() ?? Effect.die(new DeclinedError())
      const { call, read } = yield* runnerCalls([WriteTool.node], { a: "old" }, { answer })
      const write = call("write", { path: "a", content: "new" })
      assert.deepStrictEqual(yield* write, refused("a"))
      assert.deepStrictEqual(yield* write, refused("a. The user rejected it and says: No"))
      assert.isTrue(ToolAccess.isDeclined(yield* Effect.flip(Effect.sandbox(write))))
      assert.strictEqual(read("a"), "old")
    }),
  )

  it.effect("never waits for the reader of a pipe", () =>
    Effect.gen(function* () {
      const { call, root } = yield* runnerCalls([WriteTool.node, EditTool.node])
      execFileSync("mkfifo", [join(root, "pipe")])
      assert.deepStrictEqual(yield* call("write", { path: "pipe", content: "a" }), refused("pipe"))
      const { result } = yield* call("edit", { path: "pipe", oldString: "a", newString: "b" })
      assert.deepStrictEqual(result, { type: "error", value: "Unable to edit pipe" })
    }),
  )

  it.effect("waits for the other generation of tools, which holds a file while it asks", () =>
    Effect.gen(function* () {
      const { call, read, root } = yield* runnerCalls([WriteTool.node], { a: "old" })
      const writing = yield* fileLocks.withLock(join(root, "a"))(
        Effect.gen(function* () {
          const fiber = yield* Effect.forkChild(call("write", { path: "a", content: "new" }))
          yield* Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 100)))
          assert.strictEqual(read("a"), "old")
          return fiber
        }),
      )
      yield* Fiber.join(writing)
      assert.strictEqual(read("a"), "new")
    }),
  )
})
