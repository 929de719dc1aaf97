import { fileURLToPath, pathToFileURL } from "node:url"
import { normalizePath } from "../../foundation/filesystem/paths.ts"

export const fileUri = (path: string): string => pathToFileURL(path).href

/** Nothing for an address that is no file here. */
export const getFilePath = (uri: string): string | undefined => {
  if (!uri.startsWith("file://")) return undefined
  try {
    return normalizePath(fileURLToPath(uri))
  } catch {
    return undefined
  }
}
