import { symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import sharp from "sharp"
import * as ReadTool from "./ReadTool.ts"
import type * as ReadToolFileSystem from "./ReadToolFileSystem.ts"
import { runnerCalls } from "./testing/runnerCalls.ts"

const lines = (count: number, length: number) =>
  Array.from({ length: count }, (_, index) => `${index + 1}`.padEnd(length, ".")).join("\n")

describe("the read tool", () => {
  const texts = [
    ["a\r\nb\n", {}, { encoding: "utf8", content: "a\r\nb\n", mime: "text/plain" }],
    ["\ufeffa\r\nb\n", { offset: 1 }, { type: "text-page", content: "a\nb", truncated: false }],
    ["a\nb\n", { limit: 1 }, { content: "a", truncated: true, next: 2 }],
    ["a\nb\n\n", { offset: 2, limit: 1 }, { content: "b", truncated: true, next: 3 }],
    ["a\nb", { offset: 2 }, { content: "b", truncated: false }],
    ["a\n\0\xff", { limit: 1 }, { content: "a", truncated: true, next: 2 }],
    ["", {}, { content: "" }],
    [`${"ä".repeat(1e5)}\nb`, {}, { content: `${"ä".repeat(2000)}... (line truncated to 2000 chars)\nb` }],
    // A chunk ends right after the beginning of the second line.
    [`${"a".repeat(65535)}\n\x1b[1m`, { offset: 2 }, { content: "\x1b[1m" }],
    [Buffer.from("Größe;1\n", "latin1"), {}, { content: "Größe;1\n", encoding: "utf8" }],
    // A chunk ends with one of its letters.
    [Buffer.from(`${"a".repeat(65535)}é\nGröße`, "latin1"), { offset: 2 }, { content: "Größe" }],
    [Buffer.from("\ufeffGröße\r\nzwei", "utf16le"), { offset: 1 }, { content: "Größe\nzwei" }],
  ] as const
  it.effect.each(texts)("shows a text whole, or the lines that are asked for: %#", ([content, page, expected]) =>
    Effect.gen(function* () {
      const { call } = yield* runnerCalls([ReadTool.node], { "a.txt": content })
      const { output } = yield* call("read", { path: "a.txt", ...page })
      assert.deepInclude(output?.structured, expected)
    }),
  )

  it.effect("gives pages that reach the model whole, one after the other", () =>
    Effect.gen(function* () {
      const text = lines(1200, 100).replaceAll(".", '"')
      const { call } = yield* runnerCalls([ReadTool.node], { "a.txt": text })
      const pages: Array<string> = []
      for (let offset: number | undefined = 1; offset !== undefined;) {
        const { output, outputPaths } = yield* call("read", { path: "a.txt", offset })
        assert.isUndefined(outputPaths)
        const page = output!.structured as { content: string; next?: number }
        pages.push(page.content)
        offset = page.next
      }
      assert.isAbove(pages.length, 2)
      assert.strictEqual(pages.join("\n"), text)
    }),
  )

  const refusals = [
    ["a.txt", Buffer.from("%PDF-1.7"), {}, "Cannot read binary file: a.txt"],
    ["a.docx", "text", { offset: 1 }, "Cannot read binary file: a.docx"],
    ["a.txt", "a\0b", {}, "Cannot read binary file: a.txt"],
    ["a.txt", "text\n\x01\x02\x03\ntext", { offset: 1 }, "Cannot read binary file: a.txt"],
    ["a.txt", "a\n", { offset: 2 }, "Unable to read a.txt"],
    ["a.png", Buffer.from("\x89PNG\r\n\x1a\n", "latin1"), {}, "Image could not be decoded: a.png"],
    [
      "a.png",
      Buffer.concat([Buffer.from("\x89PNG\r\n\x1a\n", "latin1"), Buffer.alloc(21 * 1024 * 1024)]),
      {},
      "Media exceeds 20971520 byte ingestion limit: a.png",
    ],
  ] as const
  it.effect.each(refusals)("says why it can't show %s: %#", ([path, content, page, message]) =>
    Effect.gen(function* () {
      const { call, root } = yield* runnerCalls([ReadTool.node])
      writeFileSync(join(root, path), content)
      assert.deepStrictEqual((yield* call("read", { path, ...page })).result, { type: "error", value: message })
    }),
  )

  it.effect("shows a picture as one, whatever its name", () =>
    Effect.gen(function* () {
      const { call, root } = yield* runnerCalls([ReadTool.node])
      const create = { width: 4, height: 4, channels: 3, background: "red" } as const
      writeFileSync(join(root, "a.txt"), yield* Effect.promise(() => sharp({ create }).png().toBuffer()))
      const { output } = yield* call("read", { path: "a.txt" })
      assert.deepStrictEqual(output?.content[0], { type: "text", text: "Image read successfully" })
      assert.deepInclude(output?.content[1], { type: "file", mime: "image/png", name: "a.txt" })
    }),
  )

  it.effect("lists a directory by pages, without what leads out of it", () =>
    Effect.gen(function* () {
      const contents = { "d/b/c": "", "d/a": "", "d/.c": "", "../out/x": "" }
      const { call, root, wishes } = yield* runnerCalls([ReadTool.node], contents)
      symlinkSync(join(root, "../out"), join(root, "d/out"))
      symlinkSync("b", join(root, "d/link"))
      const list = (page: object) =>
        Effect.map(call("read", { path: "d", ...page }), ({ output }) => {
          const { entries, ...rest } = output!.structured as ReadToolFileSystem.ListPage
          return { paths: entries.map(({ path }) => path), ...rest }
        })
      assert.deepStrictEqual(yield* list({}), { paths: ["b/", "link/", ".c", "a"], truncated: false })
      assert.deepStrictEqual(yield* list({ offset: 2, limit: 1 }), { paths: ["link/"], truncated: true, next: 3 })
      assert.deepStrictEqual(wishes()[0], ["read", "d"])
      for (const path of ["missing", "../out/x", "d/out/x"])
        assert.strictEqual((yield* call("read", { path })).result.value, `Unable to read ${path}`)
      assert.lengthOf(wishes(), 2)
    }),
  )
})
