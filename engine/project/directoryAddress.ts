import { existsSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"

/** The one address of a directory. Of one that is gone, the parents can still be followed. */
export const directoryAddress = (directory: string): string => {
  const parent = dirname(directory)
  if (parent === directory || existsSync(directory)) return FSUtil.resolve(directory)
  return join(directoryAddress(parent), basename(directory))
}
