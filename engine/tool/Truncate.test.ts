import { assert, describe, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import * as TestClock from "effect/testing/TestClock"
import { readFileSync } from "node:fs"
import { mkdir, readdir, rm, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { vi } from "vitest"
import * as Config from "../config/Config.ts"
import * as Identifier from "../foundation/identifier/Identifier.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as Truncate from "./Truncate.ts"

const withLimits = (limits: { max_lines?: number; max_bytes?: number }) =>
  Effect.provide(
    LayerNode.compile(Truncate.node, [
      [Config.node, Layer.mock(Config.Service, { get: () => Effect.succeed({ tool_output: limits } as never) })],
    ]),
  )

/** What the model sees, with a short word in place of the advice. */
const shown = Effect.fnUntraced(function* (text: string, options?: Truncate.Options) {
  const result = yield* Truncate.use.output(text, options)
  if (!result.truncated) return result.content
  assert.strictEqual(readFileSync(result.outputPath, "utf8"), text)
  yield* Effect.promise(() => rm(result.outputPath))
  return result.content.replace(/The tool call succeeded[^]*?: (.*)\nUse Grep .*\./, (_, path) =>
    path === result.outputPath ? "ADVICE" : path,
  )
})

const lines = (count: number) => Array.from({ length: count }, (_, index) => `${index}`).join("\n")

describe("a tool's output", () => {
  it.effect.each<[string, string, Truncate.Options, string]>([
    ["all of what fits", "a\nbc", { maxLines: 2, maxBytes: 4 }, "a\nbc"],
    ["the first lines", "a\nb\nc", { maxLines: 2 }, "a\nb\n\n...1 lines truncated...\n\nADVICE"],
    ["the last lines", "a\nb\nc", { maxLines: 2, direction: "tail" }, "...1 lines truncated...\n\nADVICE\n\nb\nc"],
    ["no part of a line", "aé\nbcd", { maxBytes: 6 }, "aé\n\n...4 bytes truncated...\n\nADVICE"],
    ["nothing of an endless line", "abcdef", { maxBytes: 5 }, "\n\n...6 bytes truncated...\n\nADVICE"],
    ["the empty line at the end", "a\nb\n", { maxLines: 2 }, "a\nb\n\n...1 lines truncated...\n\nADVICE"],
  ])("shows %s", ([, text, options, expected]) =>
    Effect.gen(function* () {
      assert.strictEqual(yield* shown(text, options), expected)
    }).pipe(withLimits({})),
  )

  it.effect("has up to 2000 lines and 50 KB", () =>
    Effect.gen(function* () {
      assert.strictEqual(yield* shown(lines(2000)), lines(2000))
      assert.include(yield* shown(lines(2001)), "\n1999\n\n...1 lines truncated...")
      const long = "é".repeat(25_600)
      assert.strictEqual(yield* shown(long), long)
      assert.include(yield* shown(`${long}é`), "...51202 bytes truncated...")
    }).pipe(withLimits({})),
  )

  it.effect("has other limits where the configuration says so", () =>
    Effect.gen(function* () {
      assert.deepStrictEqual(yield* Truncate.use.limits(), { maxLines: 2000, maxBytes: 9 })
      assert.include(yield* shown("0123456789"), "...10 bytes truncated...")
    }).pipe(withLimits({ max_bytes: 9 })),
  )

  it.effect("lies in a file for seven days", () =>
    Effect.gen(function* () {
      const day = 24 * 60 * 60 * 1000
      const made = (days: number) => Identifier.create("tool", "ascending", Date.now() - days * day)
      const [kept, outdated] = [
        [made(6), made(0), made(-0.5), "notes", "tool_box"],
        [made(8), made(500)],
      ]
      yield* Effect.promise(async () => {
        await mkdir(Truncate.DIR, { recursive: true })
        await Promise.all([...kept, ...outdated].map((name) => writeFile(join(Truncate.DIR, name), "")))
      })
      yield* TestClock.adjust("1 minute")
      const left = yield* Effect.promise(() =>
        vi.waitFor(async () => {
          const names = await readdir(Truncate.DIR)
          assert.isFalse(outdated.some((name) => names.includes(name)))
          return names
        }),
      )
      assert.includeMembers(left, kept)
      yield* Effect.promise(() => Promise.all(kept.map((name) => rm(join(Truncate.DIR, name)))))
    }).pipe(withLimits({})),
  )
})
