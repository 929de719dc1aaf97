import { Effect } from "effect"
import { dirname } from "node:path"
import * as Global from "../foundation/environment/Global.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import type { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { repositoryOf } from "./snapshot/SnapshotRepository.ts"

/** What was done in a working tree can still be taken back when it has become part of another project. */
export const moveSnapshots = Effect.fnUntraced(function* (
  from: ProjectID,
  to: ProjectID,
  worktrees: ReadonlyArray<string>,
) {
  const fs = yield* FSUtil.Service
  const { data } = yield* Global.Service
  const folderOf = (id: ProjectID, worktree: string) =>
    repositoryOf(data, { directory: worktree, worktree, project: { id, worktree } }).gitdir
  const moveOne = Effect.fnUntraced(function* (worktree: string) {
    const [source, target] = [folderOf(from, worktree), folderOf(to, worktree)]
    if (!(yield* fs.existsSafe(source))) return
    yield* fs.ensureDir(dirname(target))
    yield* fs.rename(source, target)
  })
  // Where the new project has snapshots already, they stay.
  yield* Effect.forEach(worktrees, (worktree) => Effect.ignore(moveOne(worktree)), { discard: true })
})
