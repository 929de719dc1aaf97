/*
 * Checks that changedFiles lists paths in the order of the calls, and gives undefined for the
 * whole list as soon as one call can't be told.
 */
import { assert, it } from "@effect/vitest"
import { changedFiles } from "./changedFiles.ts"

/**
 * Holds only the fields that changedFiles reads, hence the cast to never, which fits any parameter
 * type.
 */
const call = (tool: string, metadata: object = {}, status = "completed") =>
  ({ tool, state: { status, metadata } }) as never

const edit = call("edit", { filediff: { file: "/p/a" } })

it.each([
  ["none", [call("read"), call("grep", {}, "error")], []],
  [
    "those that they name",
    [
      edit,
      call("write", { filepath: "/p/b" }),
      call("apply_patch", { files: [{ filePath: "/p/c", movePath: "/p/d" }] }),
    ],
    ["/p/a", "/p/b", "/p/c", "/p/d"],
  ],
  ["what can't be told, with a command among them", [edit, call("bash")], undefined],
  ["what can't be told after a failure", [call("edit", { filediff: { file: "/p/a" } }, "error")], undefined],
  ["what can't be told of another tool with such a name", [call("write", { path: "/p/a" })], undefined],
])("tool calls change %s", (_, calls, files) => {
  assert.deepStrictEqual(changedFiles(calls), files)
})
