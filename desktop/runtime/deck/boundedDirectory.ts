import { realpath } from "node:fs/promises"
import { join } from "node:path"
import { isInside } from "../../files/paths.ts"
import { DazUrezidAdapterError } from "../DazUrezidAdapterError.ts"

/** The path, without links, of a folder that has to lie inside the project. */
export const boundedDirectory = async (projectPath: string, name: string): Promise<string> => {
  const [project, folder] = await Promise.all([realpath(projectPath), realpath(join(projectPath, name))])
  if (!isInside(project, folder)) throw new DazUrezidAdapterError("EXPORT_FAILED", `${name} escapes the project root`)
  return folder
}
