/*
 * Runs a table of paths through one matcher built from two rule texts, the second with a Windows
 * line break, an escaped `#` and a trailing space. A slash at the end of a path marks a directory.
 */
import { expect, it } from "vitest"
import { ignoreRules } from "./ignoreRules.ts"

it("paths are left out as git leaves them out", () => {
  const isIgnored = ignoreRules(
    "# notes\nnode_modules/\n*.log\n!keep.log\n/build\ndocs/**/*.tmp\n(draft)\n[!_]*.bak\nold/**",
    "\\#odd\r\nsecret \n",
  )
  const cases: ReadonlyArray<[path: string, ignored: boolean]> = [
    ["node_modules/", true],
    ["node_modules", false],
    ["a/node_modules/b/c.ts", true],
    ["a/x.log", true],
    ["a/keep.log", false],
    ["build/", true],
    ["a/build/", false],
    ["docs/a/b/c.tmp", true],
    ["#odd", true],
    ["secret", true],
    ["src/", false],
    ["a/(draft)/b", true],
    ["draft", false],
    ["x.bak", true],
    ["_x.bak", false],
    ["old/x", true],
    ["old/", false],
  ]
  // Each result is paired with its path so that a failure shows which case went wrong.
  expect(cases.map(([path]) => [path, isIgnored(path)])).toEqual(cases)
})
