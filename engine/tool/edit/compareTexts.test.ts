import { assert, describe, it } from "@effect/vitest"
import { applyPatch, diffLines, parsePatch } from "diff"
import { compareTexts } from "./compareTexts.ts"
import { trimDiff } from "./trimDiff.ts"

const lines = (count: number, name = "line") =>
  Array.from({ length: count }, (_, index) => `${name} ${index}\n`).join("")

describe("a comparison", () => {
  const long = lines(30)
  it.each<[string, string, string]>([
    ["nothing", long, long],
    ["the first line", long, `x\n${long}`],
    ["the last line end", long, long.trimEnd()],
    ["the middle", long, long.replace("line 14\n", "a\nb\n")],
    ["two places", long, long.replace("line 9\n", "").replace("line 20", "x")],
    ["repeated lines", "a\nb\na\nb\na\n", "a\nb\na\nb\na\nb\na\n"],
    ["everything, of nothing", "", long],
    ["everything, to nothing", "a\nb", ""],
    ["more than is worth a search", `${long}${lines(900, "old")}${long}`, `${long}${lines(900, "new")}end\n${long}`],
    ["more than that, without a last line end", lines(900, "old").trimEnd(), lines(900, "new").trimEnd()],
  ])("shows and counts a change of %s", (_, before, after) => {
    const { diff, additions, deletions } = compareTexts("/a b/ü.txt", before, after)
    assert.strictEqual(applyPatch(before, diff), after)
    const count = (kind: "added" | "removed") =>
      diffLines(before, after).reduce((sum, change) => sum + (change[kind] ? change.count : 0), 0)
    assert.deepStrictEqual([additions, deletions], [count("added"), count("removed")])
    assert.isBelow(diff.split("\n").length, additions + deletions + 30)
  })
})

it("a comparison shows the beginning of endless lines, as those of a picture within a page", () => {
  const page = (title: string) => `<image href="data:${"A".repeat(1e6)}"/>\n<text>${title}</text>\n`
  const { diff, additions, deletions } = compareTexts("a.svg", page("Old"), page("New"))
  assert.include(diff, "-<text>Old</text>\n+<text>New</text>\n")
  assert.match(diff, /\n <image href="data:A+… \(\d+ more characters\)\n/)
  assert.isBelow(diff.length, 3000)
  assert.deepStrictEqual([additions, deletions], [1, 1])
})

it("a comparison of endless texts shows their beginning, and says that it isn't whole", () => {
  const before = lines(400_000, "    old")
  const after = lines(500_000, "    new")
  const { diff, additions, deletions } = compareTexts("a.txt", `same\n${before}`, `same\n${after}`)
  assert.deepStrictEqual([additions, deletions], [500_000, 400_000])
  const [hunk] = parsePatch(diff)[0]!.hunks
  assert.match(hunk!.lines[0]!, /^ … This change is too long to be shown whole/)
  assert.includeMembers(hunk!.lines, [
    " same",
    "-    old 9999",
    "-… (390000 more lines are left out here)",
    "+    new 9999",
    "+… (490000 more lines are left out here)",
  ])
  assert.isBelow(diff.length, 500_000)
})

describe("a diff loses the indentation that all its lines share", () => {
  it.each([
    ["@@ @@\n-    a\n+      b\n \n     c", "@@ @@\n-a\n+  b\n \n c"],
    ["--- a\n+++ b\n-    a\n+b", "--- a\n+++ b\n-    a\n+b"],
    ["+\n-   ", "+\n-   "],
    ["@@ @@", "@@ @@"],
  ])("%j", (diff, trimmed) => {
    assert.strictEqual(trimDiff(diff), trimmed)
  })
})
