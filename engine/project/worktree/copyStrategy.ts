/** A way to make further directories that hold the same project. */
import { Effect, Schema } from "effect"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import type { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import * as GitV2 from "../../git/GitV2.ts"
import type { makeTreeRemoval } from "./treeRemoval.ts"

/**
 * The brand exists for the type checker alone: at run time an identifier is a plain string, made
 * with `StrategyID.make`.
 */
export const StrategyID = Schema.String.pipe(Schema.brand("ProjectCopy.StrategyID"))
export type StrategyID = typeof StrategyID.Type

export const ListEntry = Schema.Struct({
  directory: AbsolutePath,
  /** The repository's main working tree is its root. */
  type: Schema.Literals(["root", "copy"]),
}).annotate({ identifier: "ProjectCopy.ListEntry" })
export type ListEntry = typeof ListEntry.Type

export class DirectoryUnavailableError extends Schema.TaggedError<DirectoryUnavailableError>()(
  "ProjectCopy.DirectoryUnavailableError",
  { directory: AbsolutePath },
) {}

export type StrategyError = DirectoryUnavailableError | GitV2.WorktreeError | GitV2.OperationError

export interface Strategy {
  readonly id: StrategyID
  /** The copy's directory is there, and empty. */
  readonly create: (input: {
    readonly directory: AbsolutePath
    readonly sourceDirectory: AbsolutePath
  }) => Effect.Effect<{ readonly directory: AbsolutePath }, StrategyError>
  readonly remove: (input: {
    /**
     * Needed because removal also takes the directory out of what the project has noted, not just
     * out of git.
     */
    readonly projectID: ProjectID
    readonly directory: AbsolutePath
    /**
     * Left out, it counts as false, and git then refuses a tree that has changes.
     */
    readonly force?: boolean | undefined
  }) => Effect.Effect<void, StrategyError>
  /** All that the strategy knows in the directory's repository. */
  readonly list: (directory: AbsolutePath) => Effect.Effect<ReadonlyArray<ListEntry>, StrategyError>
}

type Canonical = (directory: string) => Effect.Effect<AbsolutePath, DirectoryUnavailableError>

/** Each copy is a working tree of the source's repository, on no branch. */
export const makeGitWorktreeStrategy = (
  git: GitV2.Interface,
  canonical: Canonical,
  removeTree: Effect.Success<typeof makeTreeRemoval>["remove"],
): Strategy => {
  // Yielding the error fails the effect, so callers get a repository or stop here with the
  // directory that has none.
  const repositoryOf = Effect.fnUntraced(function* (directory: AbsolutePath) {
    return (yield* git.repo.discover(directory)) ?? (yield* new DirectoryUnavailableError({ directory }))
  })
  return {
    id: StrategyID.make("git_worktree"),
    create: Effect.fn("ProjectCopy.GitWorktree.create")(function* ({ directory, sourceDirectory }) {
      // The repository comes from the source, since the new directory is still empty at this
      // point.
      yield* git.worktree.create({ repository: yield* repositoryOf(sourceDirectory), directory })
      return { directory: yield* canonical(directory) }
    }),
    remove: Effect.fn("ProjectCopy.GitWorktree.remove")(function* ({ projectID, directory, force = false }) {
      // Here the repository is looked up from the copy itself. If none is found, this fails before
      // `removeTree` runs, and the project's notes stay as they were. As a copy is on no branch,
      // `removeTree` first puts commits that nothing else keeps on a new branch.
      yield* removeTree({ repository: yield* repositoryOf(directory), directory, projectID, force })
    }),
    list: Effect.fn("ProjectCopy.GitWorktree.list")(function* (directory) {
      const trees = yield* git.worktree.list(yield* repositoryOf(directory))
      // A tree whose directory can't be resolved gives an empty list instead of failing the whole
      // listing. With a main tree and two copies, one of them unresolvable, the result is [[root],
      // [copy], []], which `flat` turns into two entries in git's order.
      const entries = yield* Effect.forEach(trees, ({ directory: place, kind }) =>
        canonical(place).pipe(
          Effect.map((found): ReadonlyArray<ListEntry> => [
            { directory: found, type: kind === "main" ? "root" : "copy" },
          ]),
          Effect.orElseSucceed(() => []),
        ),
      )
      return entries.flat()
    }),
  }
}
