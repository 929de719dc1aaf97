import type { ProjectSnapshot, WorkflowType } from "@vantelo/contracts/project"
import type { BoundProject } from "../agent/ensureSession.ts"
import { VanteloWorkflowExecutionError } from "../workflow/VanteloWorkflowExecutionError.ts"
import type { PlannedStep } from "./GenerationWorkflowRunAdapter.ts"

/** A deck whose pages its user has agreed on. The workflow worker has them drawn one after the other, and then checked. */
export interface PlannedDeck {
  /** Its steps in their order. Those of pages that are there have succeeded. */
  readonly route: (project: ProjectSnapshot) => Promise<readonly PlannedStep[]>
  /** Has the agent draw a page, unless it is there, and answers the digest of its file. The step tells with what it was planned. */
  readonly drawPage: (project: BoundProject, step: Pick<PlannedStep, "stepKey" | "inputDigest">) => Promise<string>
}

export type PlannedDecks = Readonly<Partial<Record<WorkflowType, PlannedDeck>>>

interface Plan<Step extends PlannedStep> {
  readonly route: (project: ProjectSnapshot) => Promise<readonly Step[]>
  /** One turn of the agent, for this page alone. */
  readonly ask: (project: BoundProject, step: Step) => Promise<void>
}

export const createPlannedDeck = <Step extends PlannedStep>({ route, ask }: Plan<Step>): PlannedDeck => ({
  route,
  drawPage: async (project, { stepKey, inputDigest }) => {
    const find = async () => (await route(project)).find((each) => each.stepKey === stepKey)
    const step = await find()
    if (step?.inputDigest !== inputDigest) throw new VanteloWorkflowExecutionError("ARTIFACT_DIGEST_MISMATCH")
    if (step.outputDigest) return step.outputDigest
    await ask(project, step)
    const outputDigest = (await find())?.outputDigest
    if (!outputDigest) throw new VanteloWorkflowExecutionError("ARTIFACT_DIGEST_MISMATCH")
    return outputDigest
  },
})
