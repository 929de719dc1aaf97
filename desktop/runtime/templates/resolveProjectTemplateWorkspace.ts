import { realpath, stat } from "node:fs/promises"
import { join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { isInside, requireAbsolute } from "../../files/paths.ts"

const SNAPSHOT = "templates/cache/selected-workspace"

/** Where a project keeps the template that it is bound to, as it was when the project was created. */
export const resolveProjectTemplateWorkspace = async ({
  template,
  projectPath,
}: Pick<ProjectSnapshot, "template" | "projectPath">): Promise<string> => {
  if (!template) throw new Error("Project template binding is missing")
  requireAbsolute("Project path", projectPath)
  const [project, workspace] = await Promise.all([realpath(projectPath), realpath(join(projectPath, SNAPSHOT))])
  if (!isInside(project, workspace)) throw new Error("Project template snapshot escapes the Project")
  if (!(await stat(workspace)).isDirectory()) throw new Error("Project template snapshot must be a directory")
  return workspace
}
