import { join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import * as GlobTool from "./GlobTool.ts"
import * as GrepTool from "./GrepTool.ts"
import { runnerCalls } from "./testing/runnerCalls.ts"

const contents = {
  "a.txt": "one\ntwo\n",
  "src/b.txt": "two\n",
  "src/.env": "two=secret\n",
  "../out/c.txt": "two\n",
}

describe("searches", () => {
  it.effect("list the files of a folder by their place in the location", () =>
    Effect.gen(function* () {
      const { call, root, wishes } = yield* runnerCalls([GlobTool.node], contents)
      const found = yield* call("glob", { pattern: "*.txt", path: "src" })
      assert.deepStrictEqual(found.output?.structured, [{ path: "src/b.txt", type: "file" }])
      assert.deepStrictEqual(found.result.value, join(root, "src/b.txt"))
      const one = yield* call("glob", { pattern: "**/*.txt", limit: 1 })
      assert.lengthOf(one.output?.structured as ReadonlyArray<unknown>, 1)
      assert.strictEqual((yield* call("glob", { pattern: "*.md" })).result.value, "No files found")

      const outside = join(root, "../out")
      assert.strictEqual((yield* call("glob", { pattern: "*", path: outside })).result.value, join(outside, "c.txt"))
      assert.deepStrictEqual(wishes().slice(-2), [
        ["glob", "*"],
        ["external_directory", join(outside, "*")],
      ])
      for (const path of ["../out", "missing", "a.txt/b"]) {
        const { result } = yield* call("glob", { pattern: "x", path })
        assert.deepStrictEqual(result, { type: "error", value: "Unable to find files matching x" })
      }
    }),
  )

  it.effect("find lines, but none that the agent may not read", () =>
    Effect.gen(function* () {
      const canRead = (path: string) => path !== "src/.env"
      const { call, root } = yield* runnerCalls([GrepTool.node], contents, { canRead })
      const linesOf = (input: object) =>
        Effect.map(call("grep", { pattern: "two", ...input }), ({ result }) =>
          String(result.value).replaceAll(`${root}/`, "").split("\n").toSorted(),
        )
      const two = ["", "  Line 1: two", "  Line 2: two", "Found 2 matches", "a.txt:", "src/b.txt:"]
      assert.deepStrictEqual(yield* linesOf({}), two)
      assert.deepStrictEqual(yield* linesOf({ path: "src/b.txt" }), ["  Line 1: two", "Found 1 matches", "src/b.txt:"])
      assert.deepStrictEqual(yield* linesOf({ path: "src/.env" }), ["No files found"])
      const outside = join(root, "../out/c.txt")
      assert.include(yield* linesOf({ path: outside }), `${outside}:`)
      for (const input of [{ path: "../out" }, { pattern: "(" }])
        assert.match(String(yield* linesOf(input)), /^Unable to grep for /)
    }),
  )
})
