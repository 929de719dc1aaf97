/** The kind of workspace that the engine itself brings: a further working tree of the project, on no branch. */
import type { Effect } from "effect"
import * as ContextBridge from "../../foundation/instance/ContextBridge.ts"
import type { AdapterContext, Info, WorkspaceAdapter } from "../../plugin/WorkspaceAdapter.ts"
import type * as Worktree from "../../project/worktree/Worktree.ts"

/**
 * A null directory throws. A branch that is null or empty is left out as a key, not passed on.
 */
const treeOf = ({ name, branch, directory }: Info): Worktree.Info => {
  if (directory === null) throw new Error("A worktree needs a directory")
  return { name, directory, ...(branch && { branch }) }
}

export const makeWorktreeAdapter = (
  worktrees: Worktree.Interface,
  runPromise: <A, E>(work: Effect.Effect<A, E>) => Promise<A>,
): WorkspaceAdapter => {
  // Without an instance nothing is run. The error is thrown here, and the async methods below turn
  // it into a rejected promise.
  const run = <A, E>(work: Effect.Effect<A, E>, { instance, workspaceID }: AdapterContext) => {
    if (!instance) throw new Error("Worktree adapter requires an instance context")
    return runPromise(ContextBridge.attachWith(work, { instance, workspace: workspaceID }))
  }
  return {
    name: "Worktree",
    description: "Create a git worktree",
    // Takes over only the name and directory of the detached tree; the rest of `info`, its branch
    // included, stays as given.
    configure: async (info, context) => {
      const { name, directory } = await run(worktrees.makeWorktreeInfo({ detached: true }), context)
      return { ...info, name, directory }
    },
    create: async (info, _env, _from, context) => run(worktrees.createFromInfo(treeOf(info)), context),
    // Type and project id come after the spread, so they win over fields of the same name.
    list: async (context) =>
      (await run(worktrees.list(), context)).map((tree) => ({
        ...tree,
        type: "worktree",
        projectID: context.instance?.project.id,
      })),
    remove: async (info, context) => run(worktrees.remove({ directory: treeOf(info).directory }), context),
    // Not async, unlike the other methods, so a null directory throws at once.
    target: (info) => ({ type: "local", directory: treeOf(info).directory }),
  }
}
