import { createHash } from "node:crypto"
import { chmodSync, mkdirSync, statSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { setImmediate } from "node:timers/promises"
import { describe, expect, it } from "vitest"
import { type Files, temporaryFolder, writeFiles } from "../../testing/temporaryFolder.ts"
import { copyDirectoryConcurrent } from "./copyDirectoryConcurrent.ts"
import { mapFiles } from "./mapFiles.ts"
import { computePythonRuntimeTreeSha256 } from "./pythonTree.ts"
import { computeDazUrezidTreeSha256, scanFiles } from "./skillTree.ts"

const sha256 = (content: string) => createHash("sha256").update(content).digest("hex")

const digestOf = async (compute: (root: string) => Promise<string>, files: Files) => {
  using folder = temporaryFolder(files)
  return await compute(folder.path)
}

describe("the digest of a skill pack", () => {
  it("covers path, size and content of each file, in the order of code units", async () => {
    const expected = sha256(
      [
        ["B.txt", 3, sha256("abc")],
        ["a.txt", 0, sha256("")],
        ["a/é.txt", 2, sha256("é")],
      ]
        .flat()
        .map((field) => `${field}\0`)
        .join(""),
    )
    const files = { "a/é.txt": "é", "a.txt": "", "B.txt": "abc" }
    expect(await digestOf(computeDazUrezidTreeSha256, files)).toBe(expected)
  })

  it("overlooks byte code and folder settings at every depth, and nothing else", async () => {
    const pack = { "SKILL.md": "abc", "scripts/it.py": "" }
    const litter = { "__pycache__/x.pyc": "", "scripts/__pycache__/y/z.pyc": "", "scripts/.DS_Store": "" }
    const digest = await digestOf(computeDazUrezidTreeSha256, pack)
    expect(await digestOf(computeDazUrezidTreeSha256, { ...pack, ...litter })).toBe(digest)
    expect(await digestOf(computeDazUrezidTreeSha256, { ...pack, "scripts/__pycache__.py": "" })).not.toBe(digest)
  })

  it("refuses what has no safe or lasting content", async () => {
    using folder = temporaryFolder({ "a/.DS_Store": "" })
    await expect(scanFiles("pack")).rejects.toThrow("DAZ Urezid skill root must be absolute")
    await expect(scanFiles(folder.path)).rejects.toThrow("DAZ Urezid skill tree is empty")
    writeFiles(folder.path, { "a\\b": "" })
    await expect(scanFiles(folder.path)).rejects.toThrow("DAZ Urezid file manifest path is unsafe")
    symlinkSync("a\\b", join(folder.path, "a", "link"))
    await expect(scanFiles(folder.path)).rejects.toThrow("DAZ Urezid skill tree contains a symbolic link")
  })
})

describe("the digest of an interpreter", () => {
  it("covers path and content of each file, in the order of words", async () => {
    const expected = sha256(["a.txt", sha256("1"), "B.txt", sha256("2")].map((field) => `${field}\0`).join(""))
    expect(await digestOf(computePythonRuntimeTreeSha256, { "B.txt": "2", "a.txt": "1" })).toBe(expected)
  })

  it("overlooks the integrity file at the top only", async () => {
    const tree = { "bin/python3": "" }
    const digest = await digestOf(computePythonRuntimeTreeSha256, tree)
    const sealed = { ...tree, ".vantelo-runtime.json": "{}", "lib/.DS_Store": "" }
    expect(await digestOf(computePythonRuntimeTreeSha256, sealed)).toBe(digest)
    expect(await digestOf(computePythonRuntimeTreeSha256, { ...tree, "lib/.vantelo-runtime.json": "" })).not.toBe(
      digest,
    )
  })
})

describe("a copied tree", () => {
  it("has the same files with the same permissions", async () => {
    using folder = temporaryFolder({ "source/bin/python3": "#!", "source/lib/a/b.py": "x" })
    mkdirSync(join(folder.path, "source", "empty"))
    chmodSync(join(folder.path, "source/bin/python3"), 0o755)
    const copy = join(folder.path, "copy")
    await copyDirectoryConcurrent(join(folder.path, "source"), copy)
    expect(await scanFiles(copy)).toEqual(await scanFiles(join(folder.path, "source")))
    expect(statSync(join(copy, "bin/python3")).mode & 0o777).toBe(0o755)
    expect(statSync(join(copy, "empty")).isDirectory()).toBe(true)
    await expect(copyDirectoryConcurrent(join(folder.path, "source"), copy)).rejects.toThrow("EEXIST")
  })

  it("never lies half under way when a failure is told", async () => {
    let underWay = 0
    const files = Array.from({ length: 100 }, (_, index) => String(index))
    const work = async (file: string) => {
      underWay++
      await setImmediate()
      if (file === "5") throw new Error("no room")
      await setImmediate()
      underWay--
    }
    await expect(mapFiles(files, work)).rejects.toThrow("no room")
    expect(underWay).toBe(1)
  })
})
