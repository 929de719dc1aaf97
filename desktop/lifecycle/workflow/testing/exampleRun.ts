import type { CreateWorkflowRun } from "@vantelo/contracts/workflowRun"

/** A time of the clock that these tests run on, in seconds after its beginning. */
export const second = (count: number) => new Date(Date.UTC(2026, 2, 1) + count * 1000).toISOString()

/** A run whose steps bear the given keys, in this order. */
export const exampleRun = (
  projectId: string,
  stepKeys: readonly string[],
  fields: Partial<CreateWorkflowRun> = {},
): CreateWorkflowRun => ({
  id: `run-${projectId}`,
  projectId,
  routeId: "quick-generation",
  routeVersion: 1,
  createdAt: second(0),
  steps: stepKeys.map((stepKey, ordinal) => ({
    id: `${projectId}-${stepKey}`,
    stepKey,
    stepType: stepKey.split(":")[0] ?? stepKey,
    stepVersion: 1,
    ordinal,
    inputDigest: "input",
  })),
  ...fields,
})
