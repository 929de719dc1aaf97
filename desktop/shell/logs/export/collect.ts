import { readdirSync, realpathSync, type Stats, statSync } from "node:fs"
import { join, relative } from "node:path"

export const EXPORT_WINDOW = 24 * 60 * 60 * 1000
export const MAX_EXPORT_FILE_SIZE = 50 * 1024 * 1024

/** A file of the archive: what it is called there, and its bytes or where to read them. */
export interface ExportEntry {
  readonly name: string
  readonly source: Uint8Array | string
  readonly modified: Date
}

/** The files below a folder that tell of the last day. None if there is no such folder. */
export const collect = (root: string, prefix: string, now = Date.now()): readonly ExportEntry[] =>
  statSync(root, { throwIfNoEntry: false })
    ? filesBelow(root)
        .filter(([path, facts]) => isWanted(path, facts, now))
        .map(([path, { mtime }]) => ({
          name: `${prefix}/${relative(root, path)}`.replaceAll("\\", "/"),
          source: path,
          modified: mtime,
        }))
    : []

const isWanted = (path: string, { mtimeMs, size }: Stats, now: number) =>
  mtimeMs >= now - EXPORT_WINDOW && size <= MAX_EXPORT_FILE_SIZE && !path.endsWith(".heapsnapshot")

/** Follows links, but not into a folder that it is in already. Some lead nowhere, and some files go meanwhile. */
const filesBelow = (folder: string, ancestors: readonly string[] = []): readonly (readonly [string, Stats])[] => {
  const place = realpathSync(folder)
  if (ancestors.includes(place)) return []
  return readdirSync(folder).flatMap((name) => {
    const path = join(folder, name)
    const facts = statSync(path, { throwIfNoEntry: false })
    if (facts?.isDirectory()) return filesBelow(path, [...ancestors, place])
    return facts?.isFile() ? [[path, facts] as const] : []
  })
}
