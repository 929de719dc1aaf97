import type { DazUrezidProjectRef } from "@vantelo/contracts/runtimeStatus"
import { canonicalProjectFolder } from "../files/paths.ts"
import { DazUrezidAdapterError } from "./DazUrezidAdapterError.ts"
import { requireProjectRef } from "./skillPack/DazUrezidRuntimeResolver.ts"

/** The reference with its path free of links. */
export const canonicalDazUrezidProject = async (input: DazUrezidProjectRef): Promise<DazUrezidProjectRef> => {
  const project = requireProjectRef(input)
  try {
    return { ...project, projectPath: await canonicalProjectFolder(project.projectPath) }
  } catch (cause) {
    const message = `Invalid project path: ${project.projectPath}`
    throw new DazUrezidAdapterError("INVALID_PROJECT_PATH", message, { cause })
  }
}
