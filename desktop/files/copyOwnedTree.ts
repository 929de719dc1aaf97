import { constants } from "node:fs"
import { copyFile, lstat, mkdir, readdir } from "node:fs/promises"
import { dirname, join } from "node:path"

/** Copies files and folders, and refuses whatever could lead elsewhere. */
export const copyOwnedTree = async (source: string, destination: string, optional = false): Promise<void> => {
  const entry = await lstat(source).catch((failure: NodeJS.ErrnoException) => {
    if (optional && failure.code === "ENOENT") return undefined
    throw failure
  })
  if (!entry) return
  if (entry.isSymbolicLink()) throw new Error("Template workspace cannot contain symbolic links")
  if (entry.isFile()) return copyNewFile(source, destination)
  if (!entry.isDirectory()) throw new Error("Template workspace contains an unsupported entry")
  await mkdir(destination)
  for (const name of await readdir(source)) await copyOwnedTree(join(source, name), join(destination, name))
}

const copyNewFile = async (source: string, destination: string) => {
  await mkdir(dirname(destination), { recursive: true })
  await copyFile(source, destination, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
}
