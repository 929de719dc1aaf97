import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { AgentSessionPort } from "../agent/createAgentSessionPort.ts"
import type { BoundProject } from "../agent/ensureSession.ts"
import { VanteloWorkflowExecutionError } from "../workflow/VanteloWorkflowExecutionError.ts"
import { dispatchStandardGenerationStep, type StandardGenerationReader } from "./standardDispatch.ts"
import {
  type PageArtifact,
  type RoutePage,
  type RouteStep,
  standardRouteOf,
  validateStandardGenerationPlan,
} from "./standardRoute.ts"

export interface PageDrawing {
  /** One turn of the agent, for this page alone. */
  readonly ask: () => Promise<void>
  /** Finds the page that the turn has to leave behind. */
  readonly findArtifact: () => Promise<PageArtifact | undefined>
}

/** Has the agent draw one page, and answers the digest of its file. */
export const drawPage = async ({ ask, findArtifact }: PageDrawing): Promise<string> => {
  await ask()
  const artifact = await findArtifact()
  if (!artifact) throw new VanteloWorkflowExecutionError("ARTIFACT_DIGEST_MISMATCH")
  return artifact.outputDigest
}

/** The same for a page of a confirmed outline, unless it is there already. The step tells with what it was planned. */
export const drawOutlinePage = async (
  sessions: Pick<AgentSessionPort, "prompt">,
  reader: StandardGenerationReader,
  project: BoundProject,
  { stepKey, inputDigest }: Pick<RouteStep, "stepKey" | "inputDigest">,
): Promise<string> => {
  const stored = await reader.loadGenerationPlan(project.id)
  if (!Array.isArray(stored.outline) || stored.outline.length === 0) {
    throw new VanteloWorkflowExecutionError("REQUIRED_CONFIRMATION_MISSING")
  }
  const plan = validateStandardGenerationPlan(project, stored)
  const hasTemplate = Boolean(await templateContextOf(reader, project, "content"))
  const route = standardRouteOf(project, plan, hasTemplate)
  const step = route.find((each) => each.stepKey === stepKey)
  const page = step?.page
  if (!page || step.inputDigest !== inputDigest) throw new VanteloWorkflowExecutionError("ARTIFACT_DIGEST_MISMATCH")
  const findArtifact = async () => {
    const { generatedArtifacts = [] } = await reader.loadGenerationPlan(project.id)
    return generatedArtifacts.find(({ pageKey }) => pageKey === page.pageKey)
  }
  const existing = await findArtifact()
  if (existing) return existing.outputDigest
  const { sessionId, projectPath } = project
  const dispatch = { route, stepKey, ...(await contextsOf(reader, project, page, hasTemplate)) }
  return drawPage({
    ask: () => dispatchStandardGenerationStep({ sessions, sessionId, projectPath, dispatch }),
    findArtifact,
  })
}

/** The template that the page follows, if there is one, the pictures that it may show, and what the whole deck is to be. */
const contextsOf = async (
  reader: StandardGenerationReader,
  project: ProjectSnapshot,
  { pageType }: RoutePage,
  hasTemplate: boolean,
) => {
  const templateContext = hasTemplate ? await templateContextOf(reader, project, pageType) : undefined
  if ((project.template || hasTemplate) && !templateContext?.trim()) {
    throw new VanteloWorkflowExecutionError("REQUIRED_CONFIRMATION_MISSING")
  }
  // The pictures help, and no page waits for them.
  const materialImageContext = await reader.loadMaterialImageContext?.(project).catch(() => undefined)
  return { templateContext, materialImageContext, deckBrief: await reader.loadDeckBrief?.(project) }
}

const templateContextOf = (reader: StandardGenerationReader, project: ProjectSnapshot, pageType: string) =>
  reader.loadTemplateContext?.(project, pageType).catch((cause: unknown) => {
    throw new VanteloWorkflowExecutionError("TEMPLATE_SOURCE_INVALID", undefined, { cause })
  })
