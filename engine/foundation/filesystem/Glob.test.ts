import { assert, describe, it } from "@effect/vitest"
import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { afterAll, beforeAll } from "vitest"
import * as Filesystem from "./Filesystem.ts"
import * as Glob from "./Glob.ts"

let root: string

const write = async (name: string) => {
  await mkdir(dirname(join(root, name)), { recursive: true })
  await writeFile(join(root, name), "")
}

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), "glob-"))
  await Promise.all(["agent/a.md", "agents/deep/b.md", "agents/.hidden.md", "x[1]/c.md", "notes.txt"].map(write))
  await symlink(join(root, "agents"), join(root, "agent", "link"))
  await symlink(join(root, "agent"), join(root, "agent", "loop"))
  await symlink(join(root, "notes.txt"), join(root, "linked.txt"))
  await symlink(join(root, "missing"), join(root, "broken.txt"))
})
afterAll(() => rm(root, { recursive: true }))

describe("Glob", () => {
  it.each<[string, Glob.Options, ReadonlyArray<string>]>([
    ["{agent,agents}/**/*.md", {}, ["agent/a.md", "agents/deep/b.md"]],
    ["{agent,agents}/**/*.md", { dot: true }, ["agent/a.md", "agents/.hidden.md", "agents/deep/b.md"]],
    ["agents/.*.md", {}, ["agents/.hidden.md"]],
    ["agents/*", { include: "all" }, ["agents/deep"]],
    ["agents/*", {}, []],
    ["x\\[1\\]/*.md", {}, ["x[1]/c.md"]],
    ["notes.txt", {}, ["notes.txt"]],
    ["*.txt", {}, ["linked.txt", "notes.txt"]],
    ["missing/*", {}, []],
    ["agent/link/**/b.md", { symlink: true }, ["agent/link/deep/b.md"]],
  ])("%s with %j", async (pattern, options, expected) => {
    assert.deepStrictEqual(await Glob.scan(pattern, { cwd: root, ...options }), expected)
    assert.deepStrictEqual(Glob.scanSync(pattern, { cwd: root, ...options }), expected)
  })

  it("follows links on request, but not in circles", async () => {
    assert.include(await Glob.scan("agent/**", { cwd: root, symlink: true }), "agent/link/deep/b.md")
  })

  it("gives absolute paths, also for a pattern that leads out of the directory", async () => {
    const found = await Glob.scan("../*.txt", { cwd: join(root, "agents"), absolute: true })
    assert.deepStrictEqual(found, [join(root, "linked.txt"), join(root, "notes.txt")])
  })
})

it("Filesystem finds files upwards, from either end", async () => {
  await Promise.all(["agents/deep/a.json", "agents/deep/b.json", "b.json"].map(write))
  const start = join(root, "agents", "deep")
  const below = join(start, "b.json")
  const above = join(root, "b.json")
  assert.deepStrictEqual(await Filesystem.findUp(["b.json", "a.json"], start, root), [
    below,
    join(start, "a.json"),
    above,
  ])
  assert.deepStrictEqual(await Filesystem.findUp("b.json", start, root, { rootFirst: true }), [above, below])
  for await (const first of Filesystem.up({ targets: ["b.json"], start, stop: root })) {
    assert.strictEqual(first, below)
    break
  }
  assert.isFalse(await Filesystem.exists(join(root, "notes.txt", "below")))
})
