import { relative } from "node:path"
import { storagePath } from "../../foundation/database/storedPath.ts"
import type { SnapshotRepository } from "./SnapshotRepository.ts"

/** What has changed since a snapshot. */
export interface Patch {
  readonly hash: string
  /** Absolute paths. */
  readonly files: ReadonlyArray<string>
  /** The snapshot taken after the changes, where there is one. Several patches can begin with the same `hash`. */
  readonly after?: string | undefined
}

/** The files as git knows them. */
export const pathsOf = ({ worktree }: SnapshotRepository, files: Patch["files"]): ReadonlyArray<string> =>
  files.map((file) => storagePath(relative(worktree, file)))

/** The first patch that names a file says where it goes back to. */
export const firstOf = (patches: ReadonlyArray<Patch>): ReadonlyArray<Patch> => {
  const seen = new Set<string>()
  return patches.map(({ hash, files }) => {
    const own = files.filter((file) => !seen.has(file))
    for (const file of own) seen.add(file)
    return { hash, files: own }
  })
}
