import { createHash } from "node:crypto"
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { requireAbsolute } from "../../files/paths.ts"
import { mapFiles } from "./mapFiles.ts"
import { byCodeUnits, filesOf, type TreeRules } from "./walkTree.ts"

/** The digest of a skill pack covers path, size and content of each file, and leaves out what systems drop into folders. */

export const EXCLUDED_DIRECTORIES: ReadonlySet<string> = new Set(["__pycache__"])
export const EXCLUDED_FILES: ReadonlySet<string> = new Set([".DS_Store"])

const rules: TreeRules = {
  title: "DAZ Urezid skill tree",
  leavesOut: (entry) => (entry.isDirectory() ? EXCLUDED_DIRECTORIES : EXCLUDED_FILES).has(entry.name),
}

export interface SkillFile {
  readonly path: string
  readonly size: number
  readonly sha256: string
}

/** A path that means the same file below any root, on every system. */
export const safeRelativePath = (path: string): string => {
  const isUnsafe =
    /[\\\0]|^\/|^[a-z]:/i.test(path) || path.split("/").some((part) => part === "" || part === "." || part === "..")
  if (isUnsafe) throw new Error("DAZ Urezid file manifest path is unsafe")
  return path
}

/** The files of a skill pack in the order in which the digest takes them. */
export const scanFiles = async (skillRoot: string): Promise<SkillFile[]> => {
  requireAbsolute("DAZ Urezid skill root", skillRoot)
  const paths = (await filesOf(skillRoot, rules)).map(safeRelativePath).sort(byCodeUnits)
  if (paths.length === 0) throw new Error("DAZ Urezid skill tree is empty")
  return mapFiles(paths, async (path) => {
    const content = await readFile(join(skillRoot, path))
    return { path, size: content.length, sha256: createHash("sha256").update(content).digest("hex") }
  })
}

export const treeDigest = (files: readonly SkillFile[]): string => {
  const digest = createHash("sha256")
  for (const { path, size, sha256 } of files) digest.update(`${path}\0${size}\0${sha256}\0`)
  return digest.digest("hex")
}

export const computeDazUrezidTreeSha256 = async (skillRoot: string): Promise<string> =>
  treeDigest(await scanFiles(skillRoot))
