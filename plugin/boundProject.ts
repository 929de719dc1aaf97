import { realpathSync } from "node:fs"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { samePath } from "@vantelo/desktop/files/paths"
import { findProject } from "@vantelo/desktop/storage/SqliteProjectRepository"
import type { PluginServices } from "./PluginServices.ts"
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
    throw new Error("Tessaret Session is not bound to this Vantelo project")
  }
  return project
}

const realPath = (path: string) => {
  try {
    return realpathSync(path)
  } catch {
    return path
  }
}

const queues = new Map<string, Promise<unknown>>()

/** The model may call several tools at once. On one project they run one after another, in the order of the calls. */
export const inTurn = <Result>(directory: string, work: () => Promise<Result>): Promise<Result> => {
  const before = queues.get(directory) ?? Promise.resolve()
  const result = before.then(work, work)
  const settled = result.then(
    () => {},
    () => {},
  )
  queues.set(directory, settled)
  void settled.then(() => queues.get(directory) === settled && queues.delete(directory))
  return result
}
