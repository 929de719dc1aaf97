import { assert, describe, it } from "@effect/vitest"
import { Result } from "effect"
import { isDisproportionateMatch, refusals, replace } from "./replace.ts"

const replaced = (content: string, oldString: string, newString: string, replaceAll?: boolean) =>
  Result.getOrElse(replace(content, oldString, newString, replaceAll), ({ message }) => message)

describe("an edit finds the text that a model remembers", () => {
  it.each<[string, { content: string; find: string; into?: string; result: string }]>([
    ["word for word", { content: "a b a", find: "b", result: "a X a" }],
    ["with dollar signs in what it writes", { content: "a", find: "a", into: "$& $1 $$", result: "$& $1 $$" }],
    ["without its indentation", { content: "if\n    a\n    b\nend", find: "a\nb\n", result: "if\nX\nend" }],
    [
      "as a whole line if the word alone occurs elsewhere",
      { content: "  total\nsubtotal", find: "total", result: "X\nsubtotal" },
    ],
    [
      "by its first and last line",
      { content: "f {\n  one\n  twoo\n}\ng", find: "f {\n  one\n  two\n}", result: "X\ng" },
    ],
    ["with a line between that it left out", { content: "a\nnew\nb\nc", find: "a\nb\n", result: "X\nc" }],
    [
      "the likeliest of several blocks",
      { content: "{\nabcd\n}\n{\nwxyz\n}", find: "{\nwxy\n}", result: "{\nabcd\n}\nX" },
    ],
    ["with other spaces within a line", { content: "x = f(a,   b) ;", find: "f(a, b)", result: "x = X ;" }],
    ["wrapped in another way", { content: "a\n  b\tc\nd", find: "a b\nc", result: "X\nd" }],
    ["with escaped quotes", { content: `say("hi")`, find: `say(\\"hi\\")`, result: "X" }],
    ["with white space around it", { content: "a.b.c", find: " b ", result: "a.X.c" }],
    ["with half of its inner lines", { content: "<\nsame\nold old old\n>", find: "<\nsame\nnew!\n>", result: "X" }],
  ])("%s", (_, { content, find, into = "X", result }) => {
    assert.strictEqual(replaced(content, find, into), result)
  })

  it("everywhere, when that is wanted", () => {
    assert.strictEqual(replaced("aaa a", "a", "aa", true), "aaaaaa aa")
    assert.strictEqual(replaced("x  y\nx y", "x\ty", "z", true), "z\nx y")
  })
})

describe("an edit is refused", () => {
  it.each<[string, { content: string; find: string; into?: string; reason: keyof typeof refusals }]>([
    ["when nothing is like it", { content: "a\nb", find: "c", reason: "notFound" }],
    ["when the text occurs twice", { content: "a\na", find: "a", reason: "ambiguous" }],
    ["when it occurs twice and overlaps", { content: "aaa", find: "aa", reason: "ambiguous" }],
    ["when only white space is meant", { content: "a  b  c\n\n", find: " ", reason: "ambiguous" }],
    ["when only line ends would change", { content: "a\r\nb", find: "a\nb", into: "a\r\nb", reason: "identical" }],
    [
      "when it would take far more than was written",
      { content: "a\nb\nc\nd", find: "a\\nb\\nc\\nd", reason: "disproportionate" },
    ],
    ["without anything to find", { content: "a", find: "", reason: "empty" }],
    [
      "when the blocks between the same lines differ",
      { content: "{\nabcdefgh\n}", find: "{\n12345678\n}", reason: "notFound" },
    ],
  ])("%s", (_, { content, find, into = "X", reason }) => {
    assert.strictEqual(replaced(content, find, into), refusals[reason])
  })

  it("when a lenient match is much longer than its text", () => {
    assert.isFalse(isDisproportionateMatch("x".repeat(5000), "x"))
    assert.isFalse(isDisproportionateMatch(`a\n${"x".repeat(500)}`, "a\nb"))
    assert.isTrue(isDisproportionateMatch(`a\n${"x".repeat(502)}`, "a\nb"))
    assert.isTrue(isDisproportionateMatch("a\nb\nc\nd", "a"))
  })
})

describe("lines keep their ends", () => {
  it.each([
    ["a\r\nb\r\nc", "a\nb", "1\n2\n3", "1\r\n2\r\n3\r\nc"],
    ["a\nb\r\nc\nd", "c\nd", "1\n2", "a\nb\r\n1\n2"],
    ["a\nb\r\nc\nd", "b", "1\n2", "a\n1\r\n2\r\nc\nd"],
    ["a\r\nb", "b", "1\r\n2\n3", "a\r\n1\r\n2\r\n3"],
    ["a\rb\nc", "c", "1\n2", "a\rb\n1\n2"],
  ])("in %j", (content, find, into, result) => {
    assert.strictEqual(replaced(content, find, into), result)
  })

  it("wherever a word is replaced", () => {
    assert.strictEqual(replaced("x\r\nx x\nx\r\n", "x", "1\n2", true), "1\r\n2\r\n1\n2 1\n2\n1\r\n2\r\n")
  })
})

describe("a large file", () => {
  const lines = Array.from({ length: 100_000 }, (_, line) => `  { "id": ${line}, "name": "entry ${line}" },`)
  const content = `${lines.join("\n")}\n${"x".repeat(2_000_000)}`

  it("is searched in every way within seconds", () => {
    const find = `{ "id": 1,\n${"y".repeat(2_000_000)}\n  { "id": 3, "name": "entry 3" },`
    assert.strictEqual(replaced(content, find, "X"), refusals.notFound)
  }, 20_000)
})
