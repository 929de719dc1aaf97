import { assert, it } from "@effect/vitest"
import { globMatcher } from "./globMatcher.ts"

it.each([
  ["src/*.ts", ["src/a.ts"], ["src/b/a.ts", "src/.a.ts", "a.ts"]],
  ["**/*.{ts,tsx}", ["a.ts", "b/c/a.tsx"], ["a.js", ".b/a.ts"]],
  ["a/**/b", ["a/b", "a/x/y/b"], ["a/xb", "b"]],
  ["app/(auth)/**", ["app/(auth)/a/b", "app/(auth)"], ["app/auth/a"]],
  ["[!_]*", ["a", "[b"], ["_a", ".a"]],
  ["[a-c_]?", ["bx", "_x"], ["dx", "-x"]],
  ["[id]/[!_]*", ["[id]/a", "i/a"], ["[id]/_a", "id/a"]],
  ["**/.eslintrc*", [".eslintrc", "a/.eslintrc.json"], ["eslintrc", ".a/.eslintrc"]],
  ["{a,b/{c,d}}/{1..3}", ["a/1", "b/d/3"], ["b/1", "a/4"]],
  ["\\*.{x}", ["*.{x}"], ["a.x"]],
  ["🙂?", ["🙂🙂"], ["🙂"]],
  ["Über 1*", ["U\u0308ber\u202f1.png"], ["Uber 1.png"]],
])("%s means %j and not %j", (glob, wanted, others) => {
  assert.deepStrictEqual([...wanted, ...others].filter(globMatcher(glob)), wanted)
})

it("doesn't think for long, whatever the pattern", () => {
  const start = performance.now()
  assert.isFalse(globMatcher("*a*a*a*a*b")("a".repeat(4000)))
  assert.isFalse(globMatcher("**/a/**/a/**/a/**/b")("a/".repeat(2000)))
  assert.isFalse(globMatcher("{a,b}".repeat(30))("a".repeat(30)))
  assert.isBelow(performance.now() - start, 1000)
})
