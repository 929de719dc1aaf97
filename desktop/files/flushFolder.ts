import { closeSync, fsyncSync, openSync } from "node:fs"

/** Makes a rename in the folder last through a power failure. Windows and some file systems offer nothing of the kind. */
export const flushFolder = (path: string): void => {
  if (process.platform === "win32") return
  const folder = openSync(path, "r")
  try {
    fsyncSync(folder)
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code !== "EINVAL") throw failure
  } finally {
    closeSync(folder)
  }
}
