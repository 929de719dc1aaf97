import { lstat, stat } from "node:fs/promises"

/** Only "not found" means that nothing is there: every other failure is the caller's. */
const absent = (failure: NodeJS.ErrnoException): undefined => {
  if (failure.code !== "ENOENT") throw failure
}

/** Whether something bears this path, be it a link that leads nowhere. */
export const isPresent = async (path: string) => (await lstat(path).catch(absent)) !== undefined

/** Whether the path leads to something. */
export const exists = async (path: string) => (await stat(path).catch(absent)) !== undefined

export const isFile = async (path: string) => (await stat(path).catch(absent))?.isFile() ?? false
