import { randomUUID } from "node:crypto"
import { projectEventSchema, type ProjectEvent, type ProjectSnapshot } from "@vantelo/contracts/project"
import type { ProjectSessionBinding } from "./projectSession.ts"
import type { ProjectStatusChange } from "./projectTransition.ts"

/** The history's entry for a change of status. `sessionId` is the session to which the project is bound after it. */
export const statusEvent = (event: ProjectStatusChange, id: string, sessionId?: string): ProjectEvent => {
  const { projectId, eventType, from, to, trigger, revision, occurredAt } = event
  return projectEventSchema.parse({
    id,
    projectId,
    ...(sessionId !== undefined && { sessionId }),
    eventType,
    stage: to,
    status: "completed",
    payload: { from, to, trigger, revision },
    createdAt: occurredAt,
  })
}

/** The history's entry for what was done with a project, which led to its present state unless `details` say otherwise. */
export const workEvent = (
  project: ProjectSnapshot,
  eventType: string,
  payload: ProjectEvent["payload"],
  details: Partial<Pick<ProjectEvent, "id" | "stage" | "status" | "createdAt">> = {},
): ProjectEvent => ({
  id: randomUUID(),
  projectId: project.id,
  ...(project.sessionId && { sessionId: project.sessionId }),
  eventType,
  stage: project.status,
  status: "completed",
  payload,
  createdAt: project.updatedAt,
  ...details,
})

export const bindingEvent = (event: ProjectSessionBinding, id: string): ProjectEvent =>
  projectEventSchema.parse({
    id,
    projectId: event.projectId,
    sessionId: event.sessionId,
    eventType: event.eventType,
    stage: "SESSION",
    status: "completed",
    payload: { previousSessionId: event.previousSessionId ?? null },
    createdAt: event.occurredAt,
  })
