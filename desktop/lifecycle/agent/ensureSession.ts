import { randomUUID } from "node:crypto"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import { bindingEvent } from "../project/projectEvents.ts"
import { rebindProjectSession } from "../project/projectSession.ts"
import { withKnownFailures } from "../workflow/VanteloWorkflowExecutionError.ts"
import type { AgentSessionPort } from "./createAgentSessionPort.ts"
import type { SessionInput } from "./TessaretSessionAdapter.ts"

type Sessions = Pick<AgentSessionPort, "validate" | "create">

/** A project that the agent can be prompted for. */
export type BoundProject = ProjectSnapshot & { readonly sessionId: string }

/** The id of a session that the engine has for the project: its own, or a new one if that is gone. */
export const ensureSession = async (sessions: Sessions, project: ProjectSnapshot): Promise<string> => {
  const { sessionId } = project
  if (sessionId !== undefined && (await hasSession(sessions, project))) return sessionId
  return createSession(sessions, project)
}

/** An engine that has no room for another session doesn't say so. */
const createSession = async (sessions: Pick<Sessions, "create">, project: ProjectSnapshot): Promise<string> =>
  (await withKnownFailures(project.projectPath, undefined, sessions.create(sessionInput(project)))).id

/** Whether the engine still has the project's session. */
export const hasSession = async (sessions: Pick<Sessions, "validate">, project: ProjectSnapshot): Promise<boolean> => {
  const { sessionId } = project
  return sessionId !== undefined && sessions.validate({ ...sessionInput(project), sessionId })
}

export interface SessionBinder {
  readonly sessions: Sessions
  readonly recovery: Pick<LocalProjectRecoveryPersistence, "saveState">
  readonly now?: (() => string) | undefined
}

/** The project with such a session, stored. For whoever prompts the agent and changes nothing else of the project. */
export const withSession = async (binder: SessionBinder, project: ProjectSnapshot): Promise<BoundProject> =>
  bound(binder, project, await ensureSession(binder.sessions, project))

/** The same with a session that remembers nothing. */
export const withNewSession = async (binder: SessionBinder, project: ProjectSnapshot): Promise<BoundProject> =>
  bound(binder, project, await createSession(binder.sessions, project))

const bound = async (
  { recovery, now = () => new Date().toISOString() }: SessionBinder,
  previousProject: ProjectSnapshot,
  sessionId: string,
): Promise<BoundProject> => {
  const { project, event } = rebindProjectSession(previousProject, sessionId, now())
  if (event) await recovery.saveState({ previousProject, project, events: [bindingEvent(event, randomUUID())] })
  return { ...project, sessionId }
}

const sessionInput = ({ id, projectPath, name, modelProvider, modelId }: ProjectSnapshot): SessionInput => ({
  projectId: id,
  projectPath,
  title: name,
  ...(modelProvider && { modelProvider }),
  ...(modelId && { modelId }),
})
