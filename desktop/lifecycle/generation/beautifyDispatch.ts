import type { BeautifyContentLock, BeautifyPlan } from "@vantelo/contracts/beautify"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { AgentSessionPort } from "../agent/createAgentSessionPort.ts"
import type { BoundProject } from "../agent/ensureSession.ts"
import { agentTurns } from "../tools/agentTurns.ts"
import { VanteloWorkflowExecutionError } from "../workflow/VanteloWorkflowExecutionError.ts"
import { beautifyPrompt } from "./beautifyPrompt.ts"
import { type BeautifyRouteInput, type BeautifyRouteStep, buildBeautifyGenerationRoute } from "./beautifyRoute.ts"
import { drawPage } from "./drawPage.ts"
import type { PageArtifact } from "./standardRoute.ts"

/** What an old deck says, how it is to look, and what of it is drawn. */
export interface BeautifyGenerationReader {
  readonly artifacts: {
    readonly loadLock: (project: ProjectSnapshot) => Promise<BeautifyContentLock | undefined>
    readonly loadPlan: (project: ProjectSnapshot) => Promise<BeautifyPlan | undefined>
  }
  readonly loadGeneratedArtifacts: (projectId: string) => Promise<readonly PageArtifact[]>
}

export interface BeautifyGenerationTask {
  readonly text: ""
  readonly completedPages: number
  readonly totalPages: number
  readonly dispatch: { readonly route: readonly BeautifyRouteStep[]; readonly stepKey: string }
}

/** Where the new design stands, and which step the agent takes next. */
export const prepareBeautifyGenerationTask = async (
  reader: BeautifyGenerationReader,
  project: ProjectSnapshot,
): Promise<BeautifyGenerationTask> => {
  const input = await routeInputOf(reader, project)
  const artifacts = await reader.loadGeneratedArtifacts(project.id)
  const route = buildBeautifyGenerationRoute(input).map((step): BeautifyRouteStep => {
    const artifact = artifacts.find(({ pageKey }) => pageKey === step.page?.pageKey)
    return artifact ? { ...step, status: "SUCCEEDED", outputDigest: artifact.outputDigest } : step
  })
  return {
    text: "",
    completedPages: artifacts.length,
    totalPages: input.slides.length,
    dispatch: { route, stepKey: route.find(isOpenPage)?.stepKey ?? "quality-check" },
  }
}

const isOpenPage = ({ page, status }: BeautifyRouteStep) => page && status !== "SUCCEEDED"

const routeInputOf = async (
  { artifacts }: BeautifyGenerationReader,
  project: ProjectSnapshot,
): Promise<BeautifyRouteInput> => {
  const [lock, plan] = await Promise.all([artifacts.loadLock(project), artifacts.loadPlan(project)])
  if (!lock || plan?.status !== "confirmed" || plan.contentDigest !== lock.contentDigest) {
    throw new Error("Beautify generation task requires the confirmed content lock")
  }
  const { id: projectId, statusRevision: projectRevision, canvasFormat, language, dazUrezidVersion } = project
  const { slides } = lock
  return { projectId, projectRevision, canvasFormat, language, runtimeVersion: dazUrezidVersion, plan, slides }
}

/** Has the agent redraw a slide, unless it is there already. The step tells with what it was planned. */
export const drawBeautifyPage = async (
  sessions: Pick<AgentSessionPort, "prompt">,
  reader: BeautifyGenerationReader,
  project: BoundProject,
  { stepKey, inputDigest }: Pick<BeautifyRouteStep, "stepKey" | "inputDigest">,
): Promise<string> => {
  const input = await routeInputOf(reader, project)
  const step = buildBeautifyGenerationRoute(input).find((each) => each.stepKey === stepKey)
  const page = step?.page
  if (!page || step.inputDigest !== inputDigest) throw new VanteloWorkflowExecutionError("ARTIFACT_DIGEST_MISMATCH")
  const findArtifact = async () =>
    (await reader.loadGeneratedArtifacts(project.id)).find(({ pageKey }) => pageKey === page.pageKey)
  const existing = await findArtifact()
  if (existing) return existing.outputDigest
  const { sessionId, projectPath } = project
  const ask = () => sessions.prompt(sessionId, projectPath, beautifyPrompt(input, page), agentTurns.lockedPage)
  return drawPage({ ask, findArtifact })
}
