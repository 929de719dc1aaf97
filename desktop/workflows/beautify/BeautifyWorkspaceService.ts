import {
  beautifyWorkspaceSchema,
  type BeautifyPlan,
  type BeautifyWorkspace,
  type BeautifyWorkspaceCapability,
} from "@vantelo/contracts/beautify"
import { beautifyWarningKey } from "@vantelo/contracts/beautifyWarningKey"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { QuickGenerationWorkspace } from "@vantelo/contracts/quickGeneration"
import type { QuickGenerationWorkflowService } from "../../lifecycle/generation/QuickGenerationWorkflowService.ts"
import { type ProjectFinder, requireActiveProject } from "../../lifecycle/project/requireActiveProject.ts"
import type { LocalBeautifyArtifactStore } from "../../storage/documents/LocalBeautifyArtifactStore.ts"
import type { LocalStandardSourcePersistence } from "../../storage/sources/LocalStandardSourcePersistence.ts"
import { activeSource } from "./BeautifyAnalysisService.ts"
import { awaitsDeck } from "./awaitsDeck.ts"

export interface WorkspaceServiceOptions {
  readonly projects: ProjectFinder
  readonly sources: Pick<LocalStandardSourcePersistence, "list">
  readonly artifacts: Pick<LocalBeautifyArtifactStore, "loadLock" | "loadPlan" | "loadValidation">
  readonly generation: Pick<QuickGenerationWorkflowService, "load">
  /** Whether the agent can draw in this project. */
  readonly generationAvailable: (project: ProjectSnapshot) => Promise<boolean>
}

/** Tells all that the page of a beautify project shows. */
export class BeautifyWorkspaceService {
  readonly #options: WorkspaceServiceOptions

  constructor(options: WorkspaceServiceOptions) {
    this.#options = options
  }

  async load(projectId: string): Promise<BeautifyWorkspace> {
    const { projects, sources, artifacts, generation, generationAvailable } = this.#options
    const project = await requireActiveProject(projects, projectId)
    if (project.workflowType !== "beautify-pptx")
      throw new Error("Beautify workspace requires its own Project workflow")
    const [listed, lock, plan, validation, generated, hasTools] = await Promise.all([
      sources.list(projectId),
      artifacts.loadLock(project),
      artifacts.loadPlan(project),
      artifacts.loadValidation(project),
      generation.load(projectId),
      generationAvailable(project).catch(() => false),
    ])
    const source = activeSource(listed)
    const { activity, workflow, capabilities: run } = generated
    const facts = { project, plan, run, hasTools, hasSource: source !== undefined, hasLock: lock !== undefined }
    return beautifyWorkspaceSchema.parse({
      projectId,
      projectRevision: project.statusRevision,
      projectStatus: project.status,
      ...(source && { source: { id: source.id, name: source.name, size: source.size, status: source.status } }),
      ...(lock && {
        lock: {
          sourceFileName: lock.sourceFileName,
          contentDigest: lock.contentDigest,
          canvas: lock.canvas,
          slideCount: lock.slideCount,
          identity: lock.identity,
        },
      }),
      ...(plan && { plan }),
      ...(validation && { validation }),
      activity,
      ...(workflow && { workflow }),
      capabilities: capabilities(facts),
    })
  }
}

export interface WorkspaceFacts {
  readonly project: Pick<ProjectSnapshot, "status" | "failure">
  readonly plan: BeautifyPlan | undefined
  readonly run: QuickGenerationWorkspace["capabilities"]
  readonly hasTools: boolean
  readonly hasSource: boolean
  readonly hasLock: boolean
}

type Reason = Extract<BeautifyWorkspaceCapability, { available: false }>["reason"]

/** Which steps the project can take now. */
export const capabilities = (facts: WorkspaceFacts): BeautifyWorkspace["capabilities"] => {
  const { project, plan, run, hasSource, hasLock } = facts
  const canRead = awaitsDeck(project)
  const isReviewing = project.status === "WAITING_STRATEGY_CONFIRMATION"
  const unless = (reason: Reason | false): BeautifyWorkspaceCapability =>
    reason ? { available: false, reason } : { available: true }
  const closed = "PROJECT_STATE_UNAVAILABLE"
  return {
    // What was written down of a deck belongs to it alone.
    importSource: unless((!canRead || hasLock) && closed),
    analyze: unless(hasSource ? !canRead && closed : "SOURCE_REQUIRED"),
    revise: unless((!isReviewing || plan?.status !== "draft") && closed),
    confirm: unless(isReviewing && plan ? obstacleTo(plan, facts.hasTools) : closed),
    start: plan?.status === "confirmed" ? run.start : { available: false, reason: closed },
    stop: run.stop,
  }
}

/** A confirmation that was broken off leaves a confirmed plan, and can be repeated. */
const obstacleTo = ({ warnings, acceptedWarningCodes }: BeautifyPlan, hasTools: boolean): Reason | false => {
  if (!hasTools) return "AGENT_TOOLS_UNAVAILABLE"
  const isAccepted = (key: string) => acceptedWarningCodes.includes(key)
  return !warnings.map(beautifyWarningKey).every(isAccepted) && "PLAN_BLOCKED"
}
