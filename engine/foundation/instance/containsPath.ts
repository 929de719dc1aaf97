import type { InstanceContext } from "./InstanceRef.ts"
import { contains } from "../filesystem/paths.ts"

/** Whether a path lies in the instance's directory or in its working tree, where there is one. */
export const containsPath = (path: string, { directory, worktree }: Pick<InstanceContext, "directory" | "worktree">) =>
  contains(directory, path) || (worktree !== "/" && contains(worktree, path))
