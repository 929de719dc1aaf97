import { assert, it } from "vitest"
import { storedPaths } from "./storedPath.ts"

it("paths are stored with forward slashes and read in the platform's form", () => {
  const [windows, elsewhere] = [storedPaths(true), storedPaths(false)]
  for (const [path, stored] of [
    [String.raw`C:\Users\me`, "C:/Users/me"],
    [String.raw`\\server\share`, "//server/share"],
  ] as const) {
    assert.strictEqual(windows.absolute(path), stored)
    assert.strictEqual(windows.toPlatform(stored), path)
    assert.strictEqual(elsewhere.absolute(path), stored)
  }
  assert.strictEqual(windows.storagePath(String.raw`a\b`), "a/b")
  const odd = String.raw`/a\b`
  assert.strictEqual(elsewhere.absolute(odd), odd)
  assert.strictEqual(elsewhere.toPlatform(odd), odd)
  assert.strictEqual(elsewhere.storagePath(odd), odd)
})
