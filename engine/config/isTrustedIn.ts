import { lstatSync } from "node:fs"
import { join, parse } from "node:path"
import { contains } from "../foundation/filesystem/paths.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"

const statusOf = (path: string) => lstatSync(path, { throwIfNoEntry: false })

/** Everybody may put files there, as in `/tmp`. */
const isShared = (directory: string) => ((statusOf(directory)?.mode ?? 0) & 0o1000) !== 0

/** The topmost folder on the way, since anybody may put others beside it on a Windows drive. */
const topOf = (directory: string) => {
  const { root } = parse(directory)
  const [name = ""] = directory.slice(root.length).split(/[\\/]/, 1)
  return join(root, name)
}

/**
 * Tells whose settings, instructions and programs a project obeys. Settings start programs, and instructions have agents do it.
 * In a repository all count. Above a project that lies in none, somebody else may have left some.
 */
export const isTrustedIn = ({ directory, worktree }: Pick<InstanceContext, "directory" | "worktree">) => {
  if (worktree !== parse(worktree).root) return () => true
  const isWithin = (path: string) => contains(directory, path)
  // Windows doesn't tell owners.
  if (!process.getuid) return (path: string) => isWithin(path) || contains(topOf(directory), path)
  const owners = [0, process.getuid(), statusOf(directory)?.uid]
  const isOpen = isShared(directory)
  return (path: string) => (isWithin(path) && !isOpen) || owners.includes(statusOf(path)?.uid)
}
