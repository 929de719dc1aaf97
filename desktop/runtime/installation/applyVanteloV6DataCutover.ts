import { renameSync } from "node:fs"
import { mkdir, readdir, rm, writeFile } from "node:fs/promises"
import { join, parse, resolve } from "node:path"
import { onceReleased } from "../../files/onceReleased.ts"
import { isInside, requireAbsolute } from "../../files/paths.ts"
import { exists, isPresent } from "../presence.ts"
import { isOfEarlierBuild, SUPPORTED_DAZ_UREZID_VERSION } from "./isOfEarlierBuild.ts"

/**
 * Projects and templates of earlier skill packs are not carried over. What earlier builds left in the user-data folder
 * goes once, before this build opens its own data, which bears the same names: after that a marker protects it.
 */

export const CUTOVER_ID = "daz-urezid-v6.4.0"
export const MARKER_NAME = `.vantelo-data-cutover-${CUTOVER_ID}`
export const OBSOLETE_DATA_TARGETS = [
  "database",
  "projects",
  "templates",
  "assets",
  "drafts.sqlite",
  "drafts.sqlite-shm",
  "drafts.sqlite-wal",
  "vantelo.workspace",
] as const

const SKILL_PACKS = join("runtime", "daz-urezid")

export interface DataCutover {
  /** Whether this call did it. */
  readonly applied: boolean
  /** Relative to the user-data folder, in the order of removal. */
  readonly deleted: readonly string[]
  readonly markerPath: string
}

export const applyVanteloV6DataCutover = async (
  userDataRoot: string,
  verifiedDazUrezidVersion: string,
): Promise<DataCutover> => {
  if (verifiedDazUrezidVersion !== SUPPORTED_DAZ_UREZID_VERSION) {
    throw new Error("Vantelo v6 data cutover requires a verified DAZ Urezid v6.4.0 runtime")
  }
  const root = requireSafeUserDataRoot(userDataRoot)
  const markerPath = inside(root, join("runtime", MARKER_NAME))
  if (await exists(markerPath)) return { applied: false, deleted: [], markerPath }

  const targets = [...(isOfEarlierBuild(root) ? OBSOLETE_DATA_TARGETS : []), ...(await otherPacks(root))]
  const deleted: string[] = []
  for (const target of targets) if (await remove(inside(root, target))) deleted.push(target)
  await writeMarker(root, markerPath)
  return { applied: true, deleted, markerPath }
}

export const requireSafeUserDataRoot = (value: string): string => {
  const root = requireAbsolute("Vantelo userData root", value)
  if (root === parse(root).root) throw new Error("Vantelo userData root cannot be a filesystem root")
  return root
}

export const inside = (root: string, relative: string): string => {
  const path = resolve(root, relative)
  if (!isInside(root, path)) throw new Error("Vantelo cutover target escapes userData")
  return path
}

/** Every other version, and whatever installations have left behind. */
const otherPacks = async (root: string) =>
  (await namesIn(join(root, SKILL_PACKS)))
    .filter((name) => name !== SUPPORTED_DAZ_UREZID_VERSION)
    .map((name) => join(SKILL_PACKS, name))

const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => [])

const remove = async (path: string): Promise<boolean> => {
  if (!(await isPresent(path))) return false
  await rm(path, { recursive: true })
  return true
}

const writeMarker = async (root: string, markerPath: string) => {
  await mkdir(join(root, "runtime"), { recursive: true })
  const temporary = join(root, "runtime", `.${MARKER_NAME}.${process.pid}.tmp`)
  try {
    await writeFile(temporary, `${JSON.stringify({ cutover: CUTOVER_ID })}\n`, { flag: "wx" })
    onceReleased(() => renameSync(temporary, markerPath))
  } finally {
    await rm(temporary, { force: true })
  }
}
