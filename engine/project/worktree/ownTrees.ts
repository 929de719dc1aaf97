import { Effect } from "effect"
import { dirname, join } from "node:path"
import type { InstanceContext } from "../../foundation/instance/InstanceRef.ts"
import type * as GitV2 from "../../git/GitV2.ts"
import { directoryAddress } from "../directoryAddress.ts"

export interface FoundTree {
  readonly repository: GitV2.Repository
  /** Nothing when git doesn't know the directory. */
  readonly tree: GitV2.Worktree | undefined
  /** Whether the engine made it for this project, and may take it away or wipe it. */
  readonly isOwn: boolean
}

/** The working trees that the engine makes lie below its data: `worktree/PROJECT/NAME`. */
export const makeOwnTrees = (git: GitV2.Interface, data: string) => {
  const root = join(data, "worktree")
  const folderOf = ({ project }: InstanceContext) => join(root, project.id)

  const repositoryOf = Effect.fnUntraced(function* ({ worktree }: InstanceContext) {
    const found = yield* git.repo.discover(worktree)
    return found ?? (yield* Effect.die(new Error(`No repository in ${worktree}`)))
  })

  const listed = Effect.fnUntraced(function* (repository: GitV2.Repository, directory: string) {
    const trees = yield* git.worktree.list(repository)
    return trees.find((tree) => directoryAddress(tree.directory) === directory)
  })

  /** Clones of one repository are one project, so the tree may belong to another clone than the current directory. */
  const find = Effect.fnUntraced(function* (instance: InstanceContext, directory: string) {
    const current = yield* repositoryOf(instance)
    const around = yield* git.repo.discover(directory)
    const repository = around?.worktree === directory ? around : current
    const tree = yield* listed(repository, directory)
    const isOfProject = dirname(directory) === directoryAddress(folderOf(instance))
    // A project that got another identifier still has trees in its former folder.
    const wasOfProject =
      dirname(dirname(directory)) === directoryAddress(root) &&
      tree !== undefined &&
      repository.commonDirectory === current.commonDirectory
    const found: FoundTree = { repository, tree, isOwn: tree?.kind !== "main" && (isOfProject || wasOfProject) }
    return found
  })

  return { folderOf, repositoryOf, listed, find }
}
