import { readFileSync } from "node:fs"
import { onceReleased } from "./onceReleased.ts"

/** The text of a file, or undefined when there is none. */
export const readIfThere = (path: string): string | undefined => {
  try {
    return onceReleased(() => readFileSync(path, "utf8"))
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === "ENOENT") return undefined
    throw failure
  }
}
