import { Effect } from "effect"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"

/** The favicon nearest to the root of a working tree, as a data URL. */
export const findIcon = Effect.fnUntraced(function* (worktree: string) {
  const fs = yield* FSUtil.Service
  const files = yield* fs.glob("**/favicon.{ico,png,svg,jpg,jpeg,webp}", { cwd: worktree, absolute: true })
  const [icon] = files.toSorted((a, b) => a.length - b.length)
  if (icon === undefined) return undefined
  const content = Buffer.from(yield* fs.readFile(icon))
  return `data:${FSUtil.mimeType(icon)};base64,${content.toString("base64")}`
})
