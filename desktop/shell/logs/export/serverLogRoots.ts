import { homedir } from "node:os"
import { join } from "node:path"
import { application } from "../../application.ts"

/** Where the engine may have logged, by the folder that it keeps its data in. */
export const serverLogRoots = (): readonly string[] => {
  const dataHome = process.env["XDG_DATA_HOME"] || join(homedir(), ".local", "share")
  return [...new Set([dataHome, application().userData].map((folder) => join(folder, "tessaret", "log")))]
}
