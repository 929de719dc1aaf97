import { realpath, stat } from "node:fs/promises"
import { isAbsolute, relative, resolve, sep } from "node:path"

const comparable = (path: string) => (process.platform === "win32" ? resolve(path).toLowerCase() : resolve(path))

/** Windows ignores letter case in paths. */
export const samePath = (one: string, other: string) => comparable(one) === comparable(other)

/** Whether the path lies below the folder. The folder itself doesn't. */
export const isInside = (folder: string, candidate: string) => {
  const way = relative(folder, candidate)
  return way !== "" && way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

/** The path in its plain form. `name` begins the message of the failure. */
export const requireAbsolute = (name: string, path: string): string => {
  if (!isAbsolute(path)) throw new Error(`${name} must be absolute`)
  return resolve(path)
}

/** The folder's path without symbolic links. */
export const canonicalProjectFolder = async (projectPath: string): Promise<string> => {
  requireAbsolute("Project path", projectPath)
  const folder = await realpath(projectPath)
  if (!(await stat(folder)).isDirectory()) throw new Error("Project path must be a directory")
  return folder
}
