/*
 * Plays through the start of a development run in a temporary source tree. Each start prepares the
 * runtime, resolves it from the resulting environment and gives the manifest on disk to a
 * resolver. The tests then change the pack or start again, and look at whether the pack is
 * accepted and whether the manifest file is replaced.
 */
import { readFileSync, statSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import { prepareDevelopmentRuntime } from "./developmentRuntime.ts"
import { resolveDevelopmentRuntime } from "./installation/resolveDevelopmentRuntime.ts"
import { dazUrezidManifestSchema } from "./skillPack/dazUrezidManifestSchema.ts"
import { DazUrezidRuntimeResolver } from "./skillPack/DazUrezidRuntimeResolver.ts"
import { skillPackFiles } from "./testing/skillPackFiles.ts"
import { temporaryFolder, writeFiles } from "../testing/temporaryFolder.ts"

const pack = "runtime/daz-urezid/6.4.0/skills/daz-urezid"
const manifest = "runtime/manifests/daz-urezid.json"

/** Starts as the application does: with the manifest of this moment and the runtime that the environment names. */
const start = async (sources: string) => {
  // This has to finish before the manifest is read below, because it writes that file: the
  // temporary tree has only an ignore file in the manifest folder.
  const env = { ...(await prepareDevelopmentRuntime(sources)), VANTELO_PYTHON_PATH: process.execPath }
  const runtime = await resolveDevelopmentRuntime({ userDataRoot: "/user", resourcesPath: "/resources", env })
  if (!runtime) throw new Error("The environment names no runtime")
  const resolver = new DazUrezidRuntimeResolver({
    manifest: dazUrezidManifestSchema.parse(JSON.parse(readFileSync(join(sources, manifest), "utf8"))),
    userDataRoot: runtime.userDataRoot,
    bundledRoot: runtime.bundledDazUrezidRoot,
  })
  // A function is returned so that a test can change the pack after the start; the resolver keeps
  // the manifest it was given.
  return () => resolver.resolve({ id: "1", projectPath: sources, dazUrezidVersion: runtime.dazUrezidVersion })
}

describe("a development run", () => {
  it("uses the skill pack in the sources as it was at the start", async () => {
    using sources = temporaryFolder({ ...skillPackFiles(pack), "runtime/manifests/.gitignore": "" })
    const resolve = await start(sources.path)
    expect(await resolve()).toMatchObject({ version: "6.4.0", skillRoot: join(sources.path, pack) })

    writeFiles(sources.path, { [`${pack}/scripts/svg_to_pptx.py`]: "print('better')" })
    // The changed script no longer fits the manifest of the first start.
    await expect(resolve()).rejects.toMatchObject({ code: "INVALID_RUNTIME" })
    // A second start describes the pack anew, so the same change is now accepted.
    const resolveAgain = await start(sources.path)
    expect(await resolveAgain()).toMatchObject({ skillRoot: join(sources.path, pack) })
  })

  it("leaves the manifest alone while the pack stays the same", async () => {
    using sources = temporaryFolder({ ...skillPackFiles(pack), "runtime/manifests/.gitignore": "" })
    await prepareDevelopmentRuntime(sources.path)
    const { ino } = statSync(join(sources.path, manifest))
    await prepareDevelopmentRuntime(sources.path)
    // An equal inode number shows that no new file took the manifest's place. Comparing the text
    // would not, as a rewritten manifest could read the same.
    expect(statSync(join(sources.path, manifest)).ino).toBe(ino)
  })
})
