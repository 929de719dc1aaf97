/*
 * Checks that a whole path loses just its folder, that `/works` doesn't count as inside `/work`,
 * and that backslashes become slashes on Windows alone.
 */
import { expect, it } from "vitest"
import { patternIn } from "./patternIn.ts"

it.each([
  ["linux", "/work", "/work/src/*.ts", "/src/*.ts"],
  ["linux", "/work", "/works/*.ts", "/works/*.ts"],
  ["linux", "/work", "\\[a].ts", "\\[a].ts"],
  ["win32", "C:\\work", "c:\\Work\\src\\*.ts", "/src/*.ts"],
  ["win32", "C:\\work", "src\\**\\*.ts", "src/**/*.ts"],
])("on %s, a search in %s understands %s", (platform, folder, written, expected) => {
  expect(patternIn(folder, written, platform)).toBe(expected)
})
