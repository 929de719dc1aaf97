import { readlinkSync, realpathSync } from "node:fs"
import { basename, dirname, join, resolve } from "node:path"
import { isMissing } from "./Filesystem.ts"

const linkAt = (path: string) => {
  try {
    return readlinkSync(path)
  } catch {
    return undefined
  }
}

/** The place that an absolute path leads to, also where nothing exists yet. */
export const followLinks = (path: string): string => {
  try {
    return realpathSync.native(path)
  } catch (error) {
    const parent = dirname(path)
    if (!isMissing(error) || parent === path) return path
    const place = followLinks(parent)
    const link = linkAt(path)
    return link === undefined ? join(place, basename(path)) : followLinks(resolve(place, link))
  }
}
