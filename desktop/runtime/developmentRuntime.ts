import { existsSync, readFileSync } from "node:fs"
import { join, resolve } from "node:path"
import { jsonText, replaceFile } from "../files/replaceFile.ts"
import { describeSkillPack, SKILL_PACK_VERSION } from "./skillPack/describeSkillPack.ts"

const ownSources = resolve(import.meta.dirname, "../..")

/**
 * Lets a development run work with the skill pack in the sources: describes the pack as it is now, and gives the
 * environment in which the application finds it. To be called before anything loads the manifest. Who changes the pack
 * while the application runs has to start it again.
 */
export const prepareDevelopmentRuntime = async (sources = ownSources): Promise<Record<string, string>> => {
  const manifests = join(sources, "runtime", "manifests")
  const skillRoot = join(skillPacksIn(sources), SKILL_PACK_VERSION, "skills", "daz-urezid")
  const { manifest, fileList } = await describeSkillPack(skillRoot)
  writeIfNew(join(manifests, fileList.name), fileList.text)
  writeIfNew(join(manifests, "daz-urezid.json"), jsonText(manifest))
  return skillPackEnvironment(sources)
}

const skillPacksIn = (folder: string) => join(folder, "runtime", "daz-urezid")

/** Has the application use the skill pack where it lies, below this folder. */
export const skillPackEnvironment = (folder: string): Record<string, string> => ({
  VANTELO_DAZ_UREZID_VERSION: SKILL_PACK_VERSION,
  VANTELO_DAZ_UREZID_BUNDLED_ROOT: skillPacksIn(folder),
  // The folder holds the pack where a user-data folder would. So it counts as installed, and no copy can grow old.
  VANTELO_DAZ_UREZID_USER_DATA_ROOT: folder,
})

/** Keeps the file's date when nothing has changed, or builds that depend on it would begin again. */
const writeIfNew = (path: string, text: string) => {
  if (!existsSync(path) || readFileSync(path, "utf8") !== text) replaceFile(path, text)
}
