import { existsSync } from "node:fs"
import { join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import * as ApplyPatchTool from "./ApplyPatchTool.ts"
import { runnerCalls } from "./testing/runnerCalls.ts"

const patch = (...lines: ReadonlyArray<string>) => ({
  patchText: ["*** Begin Patch", ...lines, "*** End Patch"].join("\n"),
})
const add = (path: string) => [`*** Add File: ${path}`, "+new"]
const update = (path: string, before = "a", after = "b") => [
  `*** Update File: ${path}`,
  "@@",
  `-${before}`,
  `+${after}`,
]

describe("the patch tool", () => {
  it.effect("asks for all files at once, and makes one change after the other", () =>
    Effect.gen(function* () {
      const contents = { "a.txt": "\ufeffa\r\n", "old.txt": "old\n" }
      const { call, read, root, wishes } = yield* runnerCalls([ApplyPatchTool.node], contents)
      const [x, y] = ["x", "y"].map((name) => join(root, "../out", name)) as [string, string]
      const sections = [...update("a.txt"), "*** Delete File: old.txt", ...add("new/b.txt"), ...add(x), ...add(y)]
      const { result, output } = yield* call("apply_patch", patch(...sections))
      const changed = ["M a.txt", "D old.txt", "A new/b.txt", `A ${x}`, `A ${y}`]
      assert.strictEqual(result.value, ["Applied patch sequentially:", ...changed].join("\n"))
      assert.deepStrictEqual([read("a.txt"), read("new/b.txt"), read("../out/x")], ["\ufeffb\r\n", "new\n", "new\n"])
      assert.isFalse(existsSync(join(root, "old.txt")))
      const { files } = output!.structured as typeof ApplyPatchTool.Output.Type
      assert.deepStrictEqual(
        files.map(({ status, additions, deletions }) => [status, additions, deletions]),
        [["modified", 1, 1], ["deleted", 0, 1], ...Array(3).fill(["added", 1, 0])],
      )
      assert.deepStrictEqual(wishes(), [
        ["external_directory", join(root, "../*")],
        ["edit", "a.txt", "old.txt", "new/b.txt", x, y],
      ])
    }),
  )

  const refusals = [
    [{ patchText: " " }, "patchText is required"],
    [{ patchText: "x" }, "apply_patch verification failed: Error: Invalid patch format: missing Begin/End markers"],
    [patch(), "patch rejected: empty patch"],
    [patch("*** Update File: a", "*** Move to: b", "@@", "-a"), "apply_patch moves are not supported yet"],
    [patch(...add("new"), "x"), "apply_patch verification failed: Error: Invalid add file line: x"],
    [patch(...add("new"), "*** Add File:"), "apply_patch verification failed: Error: Invalid add file path"],
    [patch(...update("a"), "", " c"), "apply_patch verification failed: Error: Invalid update chunk line: "],
    [
      patch("*** Update File: a"),
      "apply_patch verification failed: Error: Invalid update hunk for a: expected at least one @@ chunk",
    ],
    [patch(...add("new"), ...add("../x")), "Unable to apply patch at patch"],
    [patch(...add("new"), ...update("a", "c")), "Unable to apply patch at a"],
    [patch(...add("new"), "*** Delete File: missing"), "Unable to apply patch at missing"],
    [patch(...add("a"), ...add("new")), "Unable to apply patch at a"],
  ] as const
  it.effect.each(refusals)("writes nothing of a patch that can't be: %j", ([input, message]) =>
    Effect.gen(function* () {
      const { call, root, read } = yield* runnerCalls([ApplyPatchTool.node], { a: "a\n" })
      assert.deepStrictEqual((yield* call("apply_patch", input)).result, { type: "error", value: message })
      assert.strictEqual(read("a"), "a\n")
      assert.isFalse(existsSync(join(root, "new")))
    }),
  )

  it.effect("says what is done when a later change fails", () =>
    Effect.gen(function* () {
      const { call, read } = yield* runnerCalls([ApplyPatchTool.node], { a: "a\na\n", b: "a\n" })
      const { result } = yield* call("apply_patch", patch(...update("b"), ...update("a"), ...update("a")))
      assert.strictEqual(result.value, "Patch partially applied before failing at a. Applied: b, a")
      assert.deepStrictEqual([read("a"), read("b")], ["b\na\n", "b\n"])
    }),
  )
})
