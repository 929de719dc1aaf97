import { useData } from "../data/Data.tsx"
import { getDirectory as directoryOf } from "../data/paths.ts"

/** A path as seen from the project's folder. One outside it stays as it is. */
export const relativizeProjectPath = (path: string | undefined, directory: string | undefined): string => {
  if (!path) return ""
  if (!directory || directory === "/" || directory === "\\") return path
  if (path === directory) return ""
  const separator = directory.includes("\\") ? "\\" : "/"
  const prefix = directory.endsWith(separator) ? directory : directory + separator
  return path.startsWith(prefix) ? path.slice(directory.length) : path
}

/** The folder of a file in the project. It is asked while a component is being built. */
export const getDirectory = (path: string | undefined): string =>
  relativizeProjectPath(directoryOf(path), useData().directory)
