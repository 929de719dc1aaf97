import { projectSnapshotSchema, type ProjectSnapshot } from "@vantelo/contracts/project"

/** The engine's session that works on a project. */

export interface ProjectSessionBinding {
  readonly eventType: "project.session.bound" | "project.session.rebound"
  readonly projectId: string
  readonly sessionId: string
  readonly previousSessionId?: string
  readonly occurredAt: string
}

/** Without an event nothing has changed. */
export interface BoundProject {
  readonly project: ProjectSnapshot
  readonly event?: ProjectSessionBinding
}

/** Binds a session, whatever was bound before. */
export const rebindProjectSession = (snapshot: ProjectSnapshot, sessionId: string, at: string): BoundProject => {
  const project = projectSnapshotSchema.parse(snapshot)
  const wanted = sessionId.trim()
  if (wanted === "") throw new Error("Session ID is required")
  const { id, sessionId: previous } = project
  if (previous === wanted) return { project }
  const common = { projectId: id, sessionId: wanted, occurredAt: at }
  return {
    project: projectSnapshotSchema.parse({ ...project, sessionId: wanted, updatedAt: at }),
    event:
      previous === undefined
        ? { eventType: "project.session.bound", ...common }
        : { eventType: "project.session.rebound", previousSessionId: previous, ...common },
  }
}
