/*
 * Builds a throwaway source tree with a copy of the pack, prepares it, and returns the parsed
 * manifest with a resolver that works on that tree. The steps depend on their order: the pack must
 * be copied before it is prepared, and the manifest can be read only afterwards.
 */
import { cpSync, readFileSync } from "node:fs"
import { join, resolve } from "node:path"
import { prepareDevelopmentRuntime } from "../developmentRuntime.ts"
import { dazUrezidManifestSchema } from "../skillPack/dazUrezidManifestSchema.ts"
import { DazUrezidRuntimeResolver } from "../skillPack/DazUrezidRuntimeResolver.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"

const packs = "runtime/daz-urezid"
const ownSources = resolve(import.meta.dirname, "../../..")

/** The skill pack of the sources, copied, so that it stays as it is while somebody works on the original. */
export const realSkillPack = async () => {
  const sources = temporaryFolder({ "runtime/manifests/.gitignore": "" })
  cpSync(join(ownSources, packs), join(sources.path, packs), { recursive: true })
  await prepareDevelopmentRuntime(sources.path)
  const text = readFileSync(join(sources.path, "runtime/manifests/daz-urezid.json"), "utf8")
  const manifest = dazUrezidManifestSchema.parse(JSON.parse(text))
  const resolver = new DazUrezidRuntimeResolver({
    manifest,
    userDataRoot: sources.path,
    bundledRoot: join(sources.path, packs),
  })
  /** Where the engine's plugin finds it. */
  const pluginOptions = {
    manifestPath: join(sources.path, "runtime/manifests/daz-urezid.json"),
    userDataRoot: sources.path,
    bundledRoot: join(sources.path, packs),
  }
  // The caller owns the folder: once it is disposed of, the paths in `resolver` and
  // `pluginOptions` lead nowhere.
  return { manifest, resolver, pluginOptions, [Symbol.dispose]: sources[Symbol.dispose] }
}
