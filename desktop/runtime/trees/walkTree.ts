import type { Dirent } from "node:fs"
import { readdir } from "node:fs/promises"
import { join } from "node:path"

export interface TreeEntry {
  /** Relative to the root, with "/" between its parts on every system. */
  readonly path: string
  readonly isFolder: boolean
}

export interface TreeRules {
  /** How failures call the tree. */
  readonly title: string
  readonly leavesOut?: (entry: Dirent) => boolean
}

export const byCodeUnits = (one: string, other: string) => (one < other ? -1 : Number(one > other))

/**
 * All folders and files below the root, each folder before its content. A runtime tree holds nothing else: a link could
 * lead out of it, past every digest.
 */
export async function* walkTree(root: string, rules: TreeRules, folder = ""): AsyncGenerator<TreeEntry> {
  const entries = await readdir(join(root, folder), { withFileTypes: true })
  for (const entry of entries.sort((one, other) => byCodeUnits(one.name, other.name))) {
    if (entry.isSymbolicLink()) throw new Error(`${rules.title} contains a symbolic link`)
    const isFolder = entry.isDirectory()
    if (!isFolder && !entry.isFile()) throw new Error(`${rules.title} contains an unsupported filesystem entry`)
    if (rules.leavesOut?.(entry)) continue
    const path = folder + entry.name
    yield { path, isFolder }
    if (isFolder) yield* walkTree(root, rules, `${path}/`)
  }
}

export const filesOf = async (root: string, rules: TreeRules): Promise<string[]> => {
  const files: string[] = []
  for await (const { path, isFolder } of walkTree(root, rules)) if (!isFolder) files.push(path)
  return files
}
