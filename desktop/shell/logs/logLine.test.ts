/*
 * Pins the text that `logLine` makes of a record: its single line, the indented block below it,
 * and what becomes of control characters.
 */
import { expect, it } from "vitest"
import { logLine } from "./logLine.ts"

/**
 * Level and scope are padded to 5 and 8 characters and joined by two spaces, hence the three
 * spaces after `warn` and four after `window` below.
 */
const line = (message: string, ...extra: readonly unknown[]) =>
  logLine({ time: new Date("2026-09-12T10:15:00Z"), level: "warn", scope: "window", message, extra })

// A path with a space gets quotes, and a field that is undefined is dropped.
it.each([
  ["blocked external target", [{ url: "ftp://example.com" }], "blocked external target  url=ftp://example.com"],
  ["migrated", ["a.dat", "→", "a", { skipped: ["b"] }], "migrated a.dat → a  skipped=[ 'b' ]"],
  ["opened", [{ path: "C:\\My files\\a.pptx", note: undefined }], 'opened  path="C:\\My files\\a.pptx"'],
  ["\u001b[32mlistening\u001b[0m\r\n", [], "listening"],
])("reads as one line: %s", (message, extra, expected) => {
  expect(line(message, ...extra)).toBe(`2026-09-12T10:15:00.000Z  warn   window    ${expected}\n`)
})

it("a page can't write what looks like a record of its own, nor hide what it wrote", () => {
  const forged = "done\n2026-09-12T10:15:00.000Z  info   main      all is well\rnothing here"
  // The first line is the genuine record. Whatever remains after the filter either starts at the
  // margin or kept a bare carriage return.
  const [, ...rest] = line(forged, { error: new Error(forged) })
    .trimEnd()
    .split("\n")
  expect(rest.filter((text) => !text.startsWith("    ") || text.includes("\r"))).toEqual([])
})

it("an error keeps its stack, its facts and its cause", () => {
  const cause = new TypeError("not a number")
  const text = line("failed", { error: Object.assign(new Error("no such file", { cause }), { code: "ENOENT" }) })
  // A stack has line breaks, so it goes below its name: 4 spaces for the field, 8 for its text,
  // and 12 for the frames, which bring 4 of their own.
  expect(text).toMatch(/^\S+ +warn +window +failed\n {4}error:\n {8}Error: no such file\n {12}at /)
  expect(text).toMatch(/code: 'ENOENT'[^]*TypeError: not a number/)
})
