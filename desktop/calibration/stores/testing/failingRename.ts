import fs from "node:fs"
import { syncBuiltinESMExports } from "node:module"

/** Lets no file take the place of the one at the end of the path. */
export const failingRename = (path: string) => {
  const { renameSync } = fs
  const replaceRename = (rename: typeof renameSync) => {
    fs.renameSync = rename
    syncBuiltinESMExports()
  }
  replaceRename((from, to) => {
    if (String(to).endsWith(path)) throw new Error("held")
    renameSync(from, to)
  })
  return { [Symbol.dispose]: () => replaceRename(renameSync) }
}
