import { Effect } from "effect"
import { basename } from "node:path"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import type { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import * as GitV2 from "../../git/GitV2.ts"
import * as InstanceStore from "../InstanceStore.ts"
import * as Project from "../Project.ts"
import * as ProjectDirectories from "../ProjectDirectories.ts"
import { DirectoriesUpdated } from "../ProjectEvent.ts"

export interface RemovedTree {
  readonly repository: GitV2.Repository
  readonly directory: string
  readonly projectID: ProjectID
  /** Whether what isn't committed there goes as well. */
  readonly force: boolean
}

/** What taking a further working tree away needs, whichever service has made it. */
export const treeRemovalDeps = [
  EventV2.node,
  GitV2.node,
  InstanceStore.node,
  Project.node,
  ProjectDirectories.node,
] as const

export const makeTreeRemoval = Effect.gen(function* () {
  const events = yield* EventV2.Service
  const git = yield* GitV2.Service
  const instances = yield* InstanceStore.Service
  const projects = yield* Project.Service
  const directories = yield* ProjectDirectories.Service

  /** A project notes its working trees in two places. */
  const forget = Effect.fnUntraced(function* (projectID: ProjectID, directory: string) {
    const project = yield* projects.get(projectID)
    if (project?.sandboxes.includes(directory)) yield* projects.removeSandbox(projectID, directory)
    if (yield* directories.remove({ projectID, directory })) yield* events.publish(DirectoriesUpdated, { projectID })
  })

  /**
   * Of a tree that is on no branch, or on one that is about to leave them, git would lose the commits. The result is the
   * branch that has them now.
   */
  const keepCommits = Effect.fnUntraced(function* (repository: GitV2.Repository, directory: string, leaving?: string) {
    const tree = yield* git.repo.discover(directory)
    if (tree?.worktree !== directory || (yield* git.history.branch(tree)) !== leaving) return undefined
    const commit = yield* git.history.head(tree)
    if (commit === undefined || (yield* git.history.isKept(repository, commit, leaving))) return undefined
    const branch = `tessaret/${basename(directory)}-${commit.slice(0, 8)}`
    yield* git.branch.set(repository, branch, commit)
    yield* Effect.logInfo("commits of a worktree stay on a branch", { directory, branch })
    return branch
  })

  /** Ends all work in the tree before git takes it away. */
  const remove = Effect.fnUntraced(function* ({ repository, directory, projectID, force }: RemovedTree) {
    // Git will refuse a tree with changes: what goes on there isn't to end for nothing.
    if (force || (yield* git.worktree.isClean(directory))) yield* instances.disposeDirectory(directory)
    const branch = yield* keepCommits(repository, directory)
    const isStaying = ({ forceRequired }: GitV2.WorktreeError) => forceRequired && branch !== undefined
    yield* Effect.tapError(git.worktree.remove({ repository, directory, force }), (error) =>
      isStaying(error) ? Effect.ignore(git.branch.remove(repository, branch!)) : Effect.void,
    )
    yield* forget(projectID, directory)
  })

  return { remove, forget, keepCommits }
})
