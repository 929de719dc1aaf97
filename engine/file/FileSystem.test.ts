import { assert, it } from "@effect/vitest"
import { Cause, Effect, Exit, Layer } from "effect"
import { mkdirSync, symlinkSync } from "node:fs"
import { engineServices } from "../app/testing/engineServices.ts"
import { openFolder } from "../project/testing/openFolder.ts"
import * as FileSystem from "./FileSystem.ts"

const opened = Effect.fnUntraced(function* (contents: Parameters<typeof openFolder>[0]) {
  const folder = yield* openFolder(contents)
  const services = yield* Layer.build(engineServices([FileSystem.node], [folder.location]))
  return { ...folder, files: yield* Effect.provideContext(FileSystem.Service, services) }
})

it.effect("a folder is listed with its folders first and without links", () =>
  Effect.gen(function* () {
    const { files, path } = yield* opened({ "sub/b.txt": "", "sub/a/x": "", "sub/z/x": "", "sub/.c": "", "a.txt": "" })
    symlinkSync(path("a.txt"), path("sub/link"))
    const names = (entries: ReadonlyArray<FileSystem.Entry>) => entries.map(({ path, type }) => `${type} ${path}`)
    assert.deepStrictEqual(names(yield* files.list()), ["directory sub/", "file a.txt"])
    assert.deepStrictEqual(names(yield* files.list({ path: "sub" })), [
      ...["directory sub/a/", "directory sub/z/"],
      ...["file sub/.c", "file sub/b.txt"],
    ])
  }),
)

it.effect("a file is read byte for byte, with the type that its name tells", () =>
  Effect.gen(function* () {
    const { files } = yield* opened({ "a.png": Buffer.from([0, 255]), "b.unknown": "" })
    assert.deepStrictEqual(yield* files.read({ path: "a.png" }), {
      content: new Uint8Array([0, 255]),
      mime: "image/png",
    })
    assert.strictEqual((yield* files.read({ path: "b.unknown" })).mime, "application/octet-stream")
  }),
)

it.effect("nothing outside the location is read, and nothing that is no file", () =>
  Effect.gen(function* () {
    const { files, path } = yield* opened({ "../secret/a": "secret", "a.txt": "" })
    mkdirSync(path("folder"))
    symlinkSync(path("../secret"), path("link"))
    const refusals = [
      [files.read({ path: "../secret/a" }), "Path escapes the location"],
      [files.read({ path: path("../secret/a") }), "Path escapes the location"],
      [files.read({ path: "link/a" }), "Path escapes the location"],
      [files.list({ path: "link" }), "Path escapes the location"],
      [files.read({ path: "folder" }), "Path is not a file"],
      [files.list({ path: "a.txt" }), "Path is not a directory"],
      [files.read({ path: "missing" }), "NotFound"],
    ] as const
    for (const [work, message] of refusals) {
      const exit = yield* Effect.exit<object, FileSystem.TooLargeError, never>(work)
      assert.include(Exit.isFailure(exit) ? Cause.pretty(exit.cause) : "", message)
    }
  }),
)
