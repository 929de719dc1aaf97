import { dirname, join, resolve } from "node:path"
import { Effect } from "effect"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import { containsPath } from "../foundation/instance/containsPath.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { followLinks } from "./followLinks.ts"
import type { ToolContext } from "./ToolContext.ts"

interface Options {
  readonly bypass?: boolean | undefined
  /** What the path names. */
  readonly kind?: "file" | "directory"
}

const patternOf = (directory: string) => {
  const pattern = join(directory, "*")
  return process.platform === "win32" ? FSUtil.normalizePathPattern(pattern) : pattern.replaceAll("\\", "/")
}

/** Where a path of the project leads that is, or goes through, a link out of it. */
const behindLink = (path: string, { directory, worktree }: InstanceContext) => {
  const place = followLinks(path)
  const project = { directory: followLinks(directory), worktree: followLinks(worktree) }
  return containsPath(place, project) ? undefined : place
}

/** Asks before a tool leaves the project. Tells whether it had to. */
export const assertExternalDirectory = Effect.fn("Tool.assertExternalDirectory")(function* (
  context: Pick<ToolContext, "ask">,
  target: string | undefined,
  { bypass = false, kind = "file" }: Options = {},
) {
  if (!target || bypass) return false
  const instance = yield* InstanceState.context
  const named = resolve(FSUtil.normalizePath(target))
  const path = containsPath(named, instance) ? behindLink(named, instance) : named
  if (path === undefined) return false
  const parentDir = kind === "directory" ? path : dirname(path)
  const patterns = [patternOf(parentDir)]
  yield* context.ask({
    permission: "external_directory",
    patterns,
    always: patterns,
    metadata: { filepath: path, parentDir },
  })
  return true
})
