import { realpathSync } from "node:fs"

/** The path without links, or as it is where nothing lies. */
export const realPath = (path: string) => {
  try {
    return realpathSync(path)
  } catch {
    return path
  }
}
