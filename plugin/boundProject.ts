import { realpathSync } from "node:fs"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { samePath } from "@vantelo/desktop/files/paths"
import { findProject } from "@vantelo/desktop/storage/SqliteProjectRepository"
import type { PluginServices } from "./PluginServices.ts"
import { realPath } from "./realPath.ts"
import type { ToolContext } from "./Tool.ts"

/** The project whose folder the session works in. Another session, or another project's id, gets nothing. */
export const boundProject = (
  { database }: PluginServices,
  { directory, sessionID }: ToolContext,
  projectId?: string,
): ProjectSnapshot => {
  const folder = realpathSync(directory)
  const rows = database.prepare("SELECT id, project_path FROM projects WHERE deleted_at IS NULL").all()
  const row = rows.find(({ project_path: path }) => samePath(realPath(String(path)), folder))
  const project = row && findProject(database, String(row["id"]))
  if (!project || project.sessionId !== sessionID || (projectId !== undefined && projectId !== project.id)) {
    const advice = "It can change nothing here: call no other tool, and tell the user in one sentence."
    throw new Error(`Tessaret Session is not bound to this Vantelo project. ${advice}`)
  }
  return project
}
