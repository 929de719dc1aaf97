import { createRequire } from "node:module"
import { join } from "node:path"

/** A package's file, or its main one, as a module in `dir` would find it. */
export const resolve = (id: string, dir: string): string | undefined => {
  try {
    return createRequire(join(dir, "package.json")).resolve(id)
  } catch {
    return undefined
  }
}
