import { deckRefusals } from "@vantelo/contracts/deckRefusals"
import type { WorkflowFailure } from "@vantelo/contracts/workflowRun"
import { workObstacles } from "@vantelo/contracts/workObstacles"

const explained = [...deckRefusals, ...workObstacles, "RUNTIME_UNAVAILABLE"] as const

/** Failures whose own texts promise another try. Where none comes by itself, these tell what people can do. */
const withoutRetry = {
  MODEL_RATE_LIMITED: "workflow.givenUp.MODEL_RATE_LIMITED",
  WORKFLOW_STALLED: "workflow.givenUp.WORKFLOW_STALLED",
} as const

const hasPromise = (code: string): code is keyof typeof withoutRetry => Object.hasOwn(withoutRetry, code)

/** What people read of something that they asked for in vain, if they can do something about it. */
export const explainedFailure = (code: string) => {
  const known = explained.find((each) => each === code)
  if (!known) return undefined
  return hasPromise(known) ? withoutRetry[known] : (`workflow.failure.${known}` as const)
}

/** The key of what people read of a run that has failed. */
export const runFailureKey = ({ code, messageKey, resumeAction }: WorkflowFailure): string =>
  resumeAction !== "AUTO_RETRY" && hasPromise(code) ? withoutRetry[code] : messageKey
