import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { AgentSessionPort } from "../agent/createAgentSessionPort.ts"
import { type AgentTurn, agentTurns } from "../tools/agentTurns.ts"
import { promptFor } from "./standardPrompts.ts"
import { type RouteStep, standardRouteOf, validateStandardGenerationPlan } from "./standardRoute.ts"

/** What has been confirmed and generated of a project, and what its pages follow. */
export interface StandardGenerationReader {
  readonly loadGenerationPlan: (projectId: string) => Promise<Parameters<typeof validateStandardGenerationPlan>[1]>
  readonly loadTemplateContext?: (project: ProjectSnapshot, pageType: string) => Promise<string | undefined>
  readonly loadMaterialImageContext?: (project: ProjectSnapshot) => Promise<string | undefined>
  /** What all pages of the deck have in common. */
  readonly loadDeckBrief?: (project: ProjectSnapshot) => Promise<string | undefined>
}

export interface StandardDispatch {
  readonly route: readonly RouteStep[]
  readonly stepKey: string
  readonly templateContext: string | undefined
  readonly materialImageContext: string | undefined
  readonly deckBrief?: string | undefined
}

export interface StandardGenerationTask {
  readonly text: ""
  readonly completedPages: number
  readonly totalPages: number
  readonly dispatch: StandardDispatch
}

/** Where the generation stands, and which step the agent takes next. */
export const prepareStandardGenerationTask = async (
  reader: StandardGenerationReader,
  project: ProjectSnapshot,
): Promise<StandardGenerationTask> => {
  const plan = validateStandardGenerationPlan(project, await reader.loadGenerationPlan(project.id))
  const hasInstalledTemplate = Boolean(await reader.loadTemplateContext?.(project, "content"))
  const route = standardRouteOf(project, plan, hasInstalledTemplate)
  const next = route.find(({ page, status }) => page && status !== "SUCCEEDED")
  return {
    text: "",
    completedPages: plan.generatedPageNumbers.length,
    totalPages: plan.outline.length,
    dispatch: {
      route,
      stepKey: next?.stepKey ?? "quality-check",
      templateContext:
        next?.page && (await loadTemplateContext(reader, project, next.page.pageType, hasInstalledTemplate)),
      // The pictures help, and no page waits for them.
      materialImageContext: await reader.loadMaterialImageContext?.(project).catch(() => undefined),
    },
  }
}

const loadTemplateContext = async (
  reader: StandardGenerationReader,
  project: ProjectSnapshot,
  pageType: string,
  hasInstalledTemplate: boolean,
): Promise<string | undefined> => {
  if (!project.template && !hasInstalledTemplate) return undefined
  if (!reader.loadTemplateContext) throw new Error("Installed template generation context is unavailable")
  const context = await reader.loadTemplateContext(project, pageType)
  if (!context?.trim()) throw new Error("Installed template generation context is empty")
  return context
}

const turnOf: Readonly<Record<string, AgentTurn>> = {
  "generate-page": agentTurns.page,
  "quality-check": agentTurns.qualityCheck,
  "export-pptx": agentTurns.export,
}

/** Has the agent take one step, in a turn that ends with the step's tool. */
export const dispatchStandardGenerationStep = async (input: {
  readonly sessions: Pick<AgentSessionPort, "prompt">
  readonly sessionId: string
  readonly projectPath: string
  readonly dispatch: StandardDispatch
}): Promise<void> => {
  const { route, stepKey, ...contexts } = input.dispatch
  const step = route.find((each) => each.stepKey === stepKey)
  if (!step) throw new Error(`Standard generation step not found: ${stepKey}`)
  const turn = turnOf[step.stepType]
  if (!turn) throw new Error(`Standard generation step is not Agent-dispatchable: ${stepKey}`)
  const text = promptFor(step, contexts)
  await input.sessions.prompt(input.sessionId, input.projectPath, text, turn)
}
