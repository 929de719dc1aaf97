import { assert, describe, it, layer } from "@effect/vitest"
import { Effect, FileSystem } from "effect"
import { systemError } from "effect/PlatformError"
import { join } from "node:path"
import { vi } from "vitest"
import { filesystem } from "../service/LayerNodePlatform.ts"
import * as FSUtil from "./FSUtil.ts"
import * as LayerNode from "../service/LayerNode.ts"
import { drivePath } from "./paths.ts"

const busy = systemError({ _tag: "Busy", module: "FileSystem", method: "rename" })

/** A directory of its own for each test, with these files in it. */
const folderWith = Effect.fnUntraced(function* (files: Readonly<Record<string, string>> = {}) {
  const fs = yield* FSUtil.Service
  const root = yield* fs.realPath(yield* fs.makeTempDirectoryScoped())
  for (const [name, content] of Object.entries(files)) yield* fs.writeWithDirs(join(root, name), content)
  return root
})

it.live("a rename waits until other programs let go of the file, on Windows only", ({ onTestFinished }) =>
  Effect.gen(function* () {
    onTestFinished(() => void vi.restoreAllMocks())
    let attempts = 0
    const rename = Effect.suspend(() => (++attempts % 4 === 0 ? Effect.void : Effect.fail(busy)))
    const files = FileSystem.layerNoop({ rename: () => rename })
    const move = FSUtil.use.rename("a", "b").pipe(Effect.provide(LayerNode.compile(FSUtil.node, [[filesystem, files]])))
    const platform = vi.spyOn(process, "platform", "get").mockReturnValue("linux")
    assert.strictEqual(yield* Effect.flip(move), busy)
    platform.mockReturnValue("win32")
    yield* move
    assert.strictEqual(attempts, 4)
  }),
)

layer(LayerNode.compile(FSUtil.node))("the engine's file system", (it) => {
  it.effect("writes a file whose directories are missing, readable for nobody else", () =>
    Effect.gen(function* () {
      const fs = yield* FSUtil.Service
      const file = join(yield* folderWith(), "a", "b", "secret.json")
      yield* fs.writeWithDirs(file, "{}", 0o600)
      assert.strictEqual((yield* fs.stat(file)).mode & 0o777, 0o600)
      yield* fs.writeJson(file, { a: [1] }, 0o640)
      assert.strictEqual((yield* fs.stat(file)).mode & 0o777, 0o640)
      assert.strictEqual(yield* fs.readFileString(file), '{\n  "a": [\n    1\n  ]\n}')
      assert.deepStrictEqual(yield* fs.readJson(file), { a: [1] })
    }),
  )

  it.effect("answers for what is missing, and fails for what is damaged", () =>
    Effect.gen(function* () {
      const fs = yield* FSUtil.Service
      const root = yield* folderWith({ "damaged.json": "{", file: "" })
      const missing = join(root, "missing")
      assert.isFalse(yield* fs.existsSafe(missing))
      assert.isFalse(yield* fs.isDir(missing))
      assert.isFalse(yield* fs.isFile(root))
      assert.isTrue(yield* fs.isFile(join(root, "file")))
      assert.isUndefined(yield* fs.readFileStringSafe(missing))
      assert.strictEqual(yield* fs.resolve(missing), missing)
      assert.strictEqual((yield* Effect.flip(fs.readFileStringSafe(root))).reason._tag, "BadResource")
      const failure = yield* Effect.flip(fs.readJson(join(root, "damaged.json")))
      assert.strictEqual(failure._tag, "FileSystemError")
      assert.match(failure.message, /^Filesystem operation failed: readJson: .*JSON/)
    }),
  )

  it.effect("makes a directory once, but not in place of a file", () =>
    Effect.gen(function* () {
      const fs = yield* FSUtil.Service
      const root = yield* folderWith({ file: "" })
      yield* fs.ensureDir(join(root, "deep", "er"))
      yield* fs.ensureDir(join(root, "deep", "er"))
      assert.strictEqual((yield* Effect.flip(fs.ensureDir(join(root, "file")))).reason._tag, "AlreadyExists")
    }),
  )

  it.effect.skipIf(process.platform !== "linux")("fails at once where no directory can be made", () =>
    Effect.gen(function* () {
      const { ensureDir } = yield* FSUtil.Service
      assert.strictEqual((yield* Effect.flip(ensureDir("/proc/none/deep"))).reason._tag, "NotFound")
    }),
  )

  it.effect("tells a link to a directory from a directory", () =>
    Effect.gen(function* () {
      const fs = yield* FSUtil.Service
      const root = yield* folderWith({ "directory/file": "" })
      yield* fs.symlink(join(root, "directory"), join(root, "link"))
      const entries = yield* fs.readDirectoryEntries(root)
      assert.deepStrictEqual(
        new Map(entries.map(({ name, type }) => [name, type])),
        new Map([
          ["directory", "directory"],
          ["link", "symlink"],
        ]),
      )
      assert.strictEqual(yield* fs.resolve(join(root, "link")), join(root, "directory"))
    }),
  )

  it.effect("finds files upwards, the nearest first and within one directory in the order asked for", () =>
    Effect.gen(function* () {
      const fs = yield* FSUtil.Service
      const root = yield* folderWith({ b: "", "x/a": "", "x/b": "", "x/y/.hidden.md": "", "x/top.md": "" })
      const start = join(root, "x", "y")
      const paths = (...names: ReadonlyArray<string>) => names.map((name) => join(root, name))
      assert.deepStrictEqual(yield* fs.up({ targets: ["b", "a"], start, stop: root }), paths("x/b", "x/a", "b"))
      assert.deepStrictEqual(yield* fs.findUp("b", start, join(root, "x")), paths("x/b"))
      assert.deepStrictEqual(yield* fs.findUp("b", start, start), [])
      assert.deepStrictEqual(yield* fs.findUp("b", start, "/elsewhere"), paths("x/b", "b"))
      assert.deepStrictEqual(yield* fs.globUp("*.md", start, root), paths("x/y/.hidden.md", "x/top.md"))
    }),
  )
})

describe("paths", () => {
  it.each([
    ["/a", "/a", true],
    ["/a", "/a/b", true],
    ["/a", "/ab", false],
    ["/a/b", "/a", false],
    ["/a", "/a/..x", true],
  ])("%s contains %s: %s", (parent, child, expected) => {
    assert.strictEqual(FSUtil.contains(parent, child), expected)
  })

  it.each([
    ["/c/Users", "C:/Users"],
    ["/c:\\Users", "C:/Users"],
    ["/cygdrive/d/x", "D:/x"],
    ["/mnt/d", "D:/"],
    ["/mnt/data", "/mnt/data"],
    ["/cc/x", "/cc/x"],
  ])("Windows knows %s as %s", (path, expected) => {
    assert.strictEqual(drivePath(path), expected)
  })

  it("names a media type by the extension", () => {
    assert.strictEqual(FSUtil.mimeType("/a/page.SVG"), "image/svg+xml")
    assert.strictEqual(FSUtil.mimeType("/a/png"), "application/octet-stream")
  })
})
