import { assert, describe, it } from "@effect/vitest"
import { Cause, Effect, Exit, Layer } from "effect"
import { symlinkSync } from "node:fs"
import { engineServices } from "../../app/testing/engineServices.ts"
import * as Location from "../../foundation/event/Location.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { openFolder, openRepository } from "../../project/testing/openFolder.ts"
import * as Ripgrep from "../ripgrep/Ripgrep.ts"
import type { FileIndex, IndexLibrary } from "./FileIndex.ts"
import * as FileSystemSearch from "./FileSystemSearch.ts"
import { rankPaths } from "./rankPaths.ts"

type Folder = Effect.Success<ReturnType<typeof openFolder>>

const searching = Effect.fnUntraced(function* (folder: Folder, layer: typeof FileSystemSearch.ripgrepLayer) {
  const deps = [FSUtil.node, Location.node, Ripgrep.node] as const
  const node = makeLocationNode({ service: FileSystemSearch.Service, layer, deps })
  const services = engineServices([node], [folder.location])
  return yield* Effect.provideContext(FileSystemSearch.Service, yield* Layer.build(services))
})

const defectOf = <A>(work: Effect.Effect<A>) =>
  Effect.map(Effect.exit(work), (exit) => (Exit.isFailure(exit) ? `${Cause.squash(exit.cause)}` : ""))

const paths = (entries: ReadonlyArray<{ readonly path: string }>) => entries.map(({ path }) => path)

describe("a location", () => {
  const files = {
    ".gitignore": "ignored",
    ".hidden/a.ts": "needle",
    "ignored/a.ts": "needle",
    "src/deep/a.ts": "one\nneedle é",
    "src/b.ts": "needle",
    "c.md": "needle",
  }

  it.effect("is searched by letters, patterns and expressions", () =>
    Effect.gen(function* () {
      const folder = yield* openRepository(files)
      symlinkSync(folder.root, folder.path("src/loop"))
      const { find, glob, grep } = yield* searching(folder, FileSystemSearch.ripgrepLayer)

      const moment = Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 20)))
      yield* Effect.repeat(Effect.andThen(moment, find({ query: "" })), { until: ({ length }) => length === 5 })
      assert.deepStrictEqual(yield* find({ query: "deep" }), [
        { path: "src/deep/", type: "directory" },
        { path: "src/deep/a.ts", type: "file" },
      ])
      assert.deepStrictEqual(paths(yield* find({ query: "S", type: "directory", limit: 1 })), ["src/"])
      assert.deepStrictEqual(paths(yield* find({ query: "ignored hidden" })), [])

      assert.deepStrictEqual(paths(yield* glob({ pattern: "*.ts" })).toSorted(), ["src/b.ts", "src/deep/a.ts"])
      assert.deepStrictEqual(paths(yield* glob({ pattern: "a.*", path: "src/deep/a.ts" })), ["src/deep/a.ts"])
      assert.lengthOf(yield* glob({ pattern: "**", limit: 2 }), 2)

      assert.deepStrictEqual(yield* grep({ pattern: "n.*é", path: "src" }), [
        {
          entry: { path: "src/deep/a.ts", type: "file" },
          line: 2,
          offset: 4,
          text: "needle é",
          submatches: [{ text: "needle é", start: 0, end: 9 }],
        },
      ])
      const inOneFile = yield* grep({ pattern: "needle", path: "src/b.ts" })
      assert.deepStrictEqual(paths(inOneFile.map(({ entry }) => entry)), ["src/b.ts"])
      const inMarkdown = yield* grep({ pattern: "needle", include: "*.md" })
      assert.deepStrictEqual(paths(inMarkdown.map(({ entry }) => entry)), ["c.md"])
    }),
  )

  it.effect("says what can't be searched", () =>
    Effect.gen(function* () {
      const { glob, grep } = yield* searching(yield* openFolder(files), FileSystemSearch.ripgrepLayer)
      assert.include(yield* defectOf(glob({ pattern: "*", path: "missing" })), "missing")
      assert.include(yield* defectOf(grep({ pattern: "needle(" })), "unclosed group")
    }),
  )
})

describe("an index of files", () => {
  const page = { ok: true as const, value: { items: [], scores: [] } }
  const index: FileIndex = {
    fileSearch: () => page,
    directorySearch: () => page,
    mixedSearch: (query) => ({
      ok: true,
      value: {
        items: [
          { type: "file", item: { relativePath: `src\\${query}.ts` } },
          { type: "directory", item: { relativePath: "src/" } },
          { type: "directory", item: { relativePath: "" } },
          { type: "file", item: { relativePath: "best.ts" } },
        ],
        scores: [{ total: 1 }, { total: 1 }, { total: 1 }, { total: 2 }],
      },
    }),
    glob: (pattern) => ({ ok: false, error: `no ${pattern}` }),
    grep: (query) => {
      const line = { relativePath: "a.ts", lineNumber: 3, byteOffset: 9, lineContent: "é needle" }
      const items = Array(3).fill({ ...line, matchRanges: [[3, 9] as const] })
      return { ok: true, value: { items, ...(query.endsWith("(") && { regexFallbackError: "unclosed" }) } }
    },
    destroy: () => undefined,
  }
  const library = (create: IndexLibrary["create"]): IndexLibrary => ({ isAvailable: () => true, create })

  it.effect("answers as ripgrep does", () =>
    Effect.gen(function* () {
      const made = FileSystemSearch.fffLayer(library(() => ({ ok: true, value: index })))
      const { find, glob, grep } = yield* searching(yield* openFolder(), made)
      assert.deepStrictEqual(paths(yield* find({ query: " a " })), ["best.ts", "src/", "src/a.ts"])
      assert.include(yield* defectOf(glob({ pattern: "*.ts", path: "src/" })), "no src/*.ts")
      assert.deepStrictEqual(yield* grep({ pattern: "needle", limit: 1 }), [
        {
          entry: { path: "a.ts", type: "file" },
          line: 3,
          offset: 9,
          text: "é needle",
          submatches: [{ text: "needle", start: 3, end: 9 }],
        },
      ])
      assert.include(yield* defectOf(grep({ pattern: "(" })), "unclosed")
    }),
  )

  const broken: ReadonlyArray<readonly [string, IndexLibrary["create"]]> = [
    ["is refused", () => ({ ok: false, error: "too many files" })],
    [
      "breaks",
      () => {
        throw new Error("no memory")
      },
    ],
  ]
  it.effect.each(broken)("finds nothing where it %s", ([, create]) =>
    Effect.gen(function* () {
      const { find, glob, grep } = yield* searching(yield* openFolder(), FileSystemSearch.fffLayer(library(create)))
      const found = yield* Effect.all([find({ query: "a" }), glob({ pattern: "*" }), grep({ pattern: "a" })])
      assert.deepStrictEqual(found, [[], [], []])
    }),
  )
})

describe("what somebody types", () => {
  const all = ["src/app/Session.ts", "src/session/index.ts", "src/session/Store.ts", "docs/restore.md", "src/session/"]
  const queries = [
    ["store", ["src/session/Store.ts", "docs/restore.md"]],
    ["SESSION", ["src/session/", "src/app/Session.ts", "src/session/index.ts", "src/session/Store.ts"]],
    ["sesstr", ["src/session/Store.ts"]],
    ["index src", ["src/session/index.ts"]],
    ["session.ts", ["src/app/Session.ts", "src/session/index.ts", "src/session/Store.ts"]],
    ["xyz", []],
    [" ", ["src/session/", "docs/restore.md", "src/app/Session.ts", "src/session/index.ts", "src/session/Store.ts"]],
  ] as const
  it.each(queries)("as %j finds the path that is meant first", (query, expected) => {
    assert.deepStrictEqual([...rankPaths(query, all, 50)], [...expected])
    assert.deepStrictEqual([...rankPaths(query, all, 1)], expected.slice(0, 1))
  })
})
