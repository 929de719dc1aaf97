import { lstat, realpath, rm } from "node:fs/promises"
import { dirname, join } from "node:path"
import { samePath } from "../files/paths.ts"

/** A folder right in another one, to which no link leads. The owner's path has to be free of links. */
export const requireOwnedFolder = async (owner: string, name: string): Promise<string> => {
  const path = join(owner, name)
  if (!(await lstat(path)).isDirectory()) throw new Error("Template workspace must be a real directory")
  const folder = await realpath(path)
  if (!samePath(dirname(folder), owner)) throw new Error("Template workspace escapes its owner root")
  return folder
}

/** The same, or nothing where there is none. */
export const findOwnedFolder = (owner: string, name: string): Promise<string | undefined> =>
  requireOwnedFolder(owner, name).catch((failure: NodeJS.ErrnoException) => {
    if (failure.code === "ENOENT") return undefined
    throw failure
  })

/** Removes it with all that it holds, if it is there. */
export const removeOwnedFolder = async (owner: string, name: string): Promise<void> => {
  const folder = await findOwnedFolder(owner, name)
  if (folder !== undefined) await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 })
}

/** A file right in a folder, to which no link leads. */
export const requireOwnedFile = async (folder: string, name: string): Promise<string> => {
  const path = join(folder, name)
  if (!(await lstat(path)).isFile()) throw new Error("Template workspace contains an invalid file")
  if (!samePath(dirname(await realpath(path)), folder)) throw new Error("Template workspace file escapes its owner")
  return path
}
