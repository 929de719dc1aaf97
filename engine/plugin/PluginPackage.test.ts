/*
 * Checks which module a plugin is entered by and which engines it accepts, using real directories
 * because links and absent files affect the result. Each test builds its plugins with
 * directoryWith under one temporary root, made before the tests and removed after them. A package
 * is given its directory as the target, while a path first goes through resolvePathPluginTarget.
 */
import { assert, describe, it } from "@effect/vitest"
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { pathToFileURL } from "node:url"
import { rejects } from "node:assert/strict"
import { afterAll, beforeAll } from "vitest"
import { resolvePathPluginTarget } from "../package/PluginTarget.ts"
import { checkPluginCompatibility, createPluginEntry } from "./PluginPackage.ts"

let root: string
beforeAll(async () => {
  // Entries come back with links followed, so the expected addresses would differ if the temporary
  // directory were itself reached through a link.
  root = await realpath(await mkdtemp(join(tmpdir(), "entries-")))
  await writeFile(join(root, "outside.js"), "")
})
afterAll(() => rm(root, { recursive: true }))

let count = 0
/** A directory with these files, empty but for the manifest. */
const directoryWith = async (manifest: object | undefined, ...files: ReadonlyArray<string>) => {
  const directory = join(root, `plugin-${count++}`)
  for (const file of files) {
    await mkdir(dirname(join(directory, file)), { recursive: true })
    await writeFile(join(directory, file), "")
  }
  // When no files are asked for, the loop makes no directory, and the writes below need one.
  await mkdir(directory, { recursive: true })
  if (manifest) await writeFile(join(directory, "package.json"), JSON.stringify(manifest))
  await symlink(join(root, "outside.js"), join(directory, "link.js"))
  return directory
}

/**
 * Lists entries but none for the server, so the target itself can't serve as the fallback.
 */
const nowhere = { "./tui": "./tui.js" }

describe("the entry of a plugin", () => {
  // Here undefined means no entry and an empty text means the target itself. With only a tui
  // export and no main, a package has no entry, but a path goes on to its index file. An exports
  // that is a plain string names no kind, and a blank main trims to nothing, so the target
  // remains.
  it.each<[manifest: object | undefined, asPackage: string | undefined, asPath: string | undefined]>([
    [{ exports: { "./server": "./s.js" }, main: "m.js" }, "s.js", "s.js"],
    [{ exports: { "./server": { import: "./s.js", default: "./m.js" } } }, "s.js", "s.js"],
    [{ exports: { "./server": { default: "./s.js" } } }, "s.js", "s.js"],
    [{ exports: nowhere, main: " m.js " }, "m.js", "m.js"],
    [{ exports: nowhere }, undefined, "index.ts"],
    [{ exports: "./s.js", main: " " }, "", ""],
    [{}, "", ""],
  ])("with the manifest %j is %j in a package, %j in a path", async (manifest, asPackage, asPath) => {
    const directory = await directoryWith(manifest, "s.js", "m.js", "index.js", "index.ts")
    const inDirectory = (file: string) => pathToFileURL(join(directory, file)).href
    const spec = pathToFileURL(directory).href
    const installed = await createPluginEntry("acme", directory, "server")
    assert.strictEqual(installed.entry, asPackage === "" ? directory : asPackage && inDirectory(asPackage))
    const local = await createPluginEntry(spec, await resolvePathPluginTarget(spec), "server")
    assert.strictEqual(local.entry, asPath === "" ? spec : asPath && inDirectory(asPath))
  })

  it("can't lie outside the plugin, not even through a link", async () => {
    // By name link.js lies inside the plugin; it is refused only because links are followed before
    // the paths are compared.
    for (const main of ["../outside.js", "link.js", pathToFileURL(join(root, "outside.js")).href])
      await rejects(createPluginEntry("acme", await directoryWith({ main }), "server"), {
        message: "Plugin acme resolved server entry outside plugin directory",
      })
  })

  it("is the file that was named, unless a manifest beside it names another", async () => {
    const entryOf = async (directory: string) => {
      const spec = join(directory, "a.js")
      const { entry } = await createPluginEntry(spec, await resolvePathPluginTarget(spec), "server")
      return entry
    }
    const plain = await directoryWith(undefined, "a.js")
    assert.strictEqual(await entryOf(plain), pathToFileURL(join(plain, "a.js")).href)
    // The manifest is sought in the directory that holds a.js, and its main wins over the file
    // named.
    const described = await directoryWith({ main: "b.js" }, "a.js", "b.js")
    assert.strictEqual(await entryOf(described), pathToFileURL(join(described, "b.js")).href)
  })

  it("is the first index file of a directory without a manifest, which must have one", async () => {
    const directory = await directoryWith(undefined, "index.js", "index.ts")
    assert.strictEqual(await resolvePathPluginTarget(directory), pathToFileURL(join(directory, "index.ts")).href)
    const empty = await directoryWith(undefined)
    await rejects(resolvePathPluginTarget(empty), {
      message: `Plugin directory ${empty} is missing package.json or index file`,
    })
  })
})

describe("a plugin", () => {
  // A range accepts a prerelease only if it names one with the same major, minor and patch:
  // ^1.5.0-beta.0 takes 1.5.0-beta.1, ^1.4.0 doesn't. Engines 0.9.0 and "local" pass before any
  // range is read.
  it.each([
    [">=2", "1.4.0", false],
    [">= 1.2 <2", "1.4.0", true],
    ["^1.4.0", "1.5.0-beta.1", false],
    ["^1.5.0-beta.0", "1.5.0-beta.1", true],
    [">=2", "0.9.0", true],
    [">=2", "local", true],
    [undefined, "1.4.0", true],
  ])("for the engines %s accepts engine %s: %s", async (range, version, accepted) => {
    // JSON drops an undefined range, so the last row writes an empty engines object.
    const directory = await directoryWith({ engines: { tessaret: range } })
    const message = `Plugin requires tessaret ${range}, but running ${version}`
    const check = checkPluginCompatibility(directory, version)
    await (accepted ? check : rejects(check, { message }))
  })
})
