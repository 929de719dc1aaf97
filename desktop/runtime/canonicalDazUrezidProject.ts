import type { DazUrezidProjectRef } from "@vantelo/contracts/runtimeStatus"
import { canonicalProjectFolder } from "../files/paths.ts"
import { makeProjectFolders } from "../storage/projectFolders.ts"
import { DazUrezidAdapterError } from "./DazUrezidAdapterError.ts"
import { requireProjectRef } from "./skillPack/DazUrezidRuntimeResolver.ts"

/** The reference with its path free of links. Folders that were deleted by hand are there again. */
export const canonicalDazUrezidProject = async (input: DazUrezidProjectRef): Promise<DazUrezidProjectRef> => {
  const project = requireProjectRef(input)
  const projectPath = await canonicalProjectFolder(project.projectPath).catch((cause: unknown) => {
    const message = `Invalid project path: ${project.projectPath}`
    throw new DazUrezidAdapterError("INVALID_PROJECT_PATH", message, { cause })
  })
  await makeProjectFolders(projectPath)
  return { ...project, projectPath }
}
