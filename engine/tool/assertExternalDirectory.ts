/*
 * Guards paths that lie outside the project. The target is normalised, resolved and checked
 * against the current instance, and only a path that outsideProject returns goes on to the
 * context's ask. What is asked about is a whole directory, given as a wildcard pattern.
 */
import { dirname, join, resolve } from "node:path"
import { Effect } from "effect"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { outsideProject } from "./outsideProject.ts"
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

/** Asks before a tool leaves the project. Tells whether it had to. */
export const assertExternalDirectory = Effect.fn("Tool.assertExternalDirectory")(function* (
  context: Pick<ToolContext, "ask">,
  target: string | undefined,
  { bypass = false, kind = "file" }: Options = {},
) {
  // An absent or empty target counts as nothing to ask about, just like a bypass.
  if (!target || bypass) return false
  const instance = yield* InstanceState.context
  const path = outsideProject(resolve(FSUtil.normalizePath(target)), instance)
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
