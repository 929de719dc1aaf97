import { TEMPLATE_SOURCE_INVALID } from "@vantelo/contracts/templateIssueCodes"
import type { UserTemplateStatus } from "@vantelo/contracts/userTemplateDraft"
import { type WorkObstacle, workObstacles } from "@vantelo/contracts/workObstacles"
import { isDiskFull } from "../../files/isDiskFull.ts"
import { VanteloWorkflowExecutionError } from "../../lifecycle/workflow/VanteloWorkflowExecutionError.ts"

const messagesOf = (failure: unknown): readonly string[] =>
  failure instanceof Error ? [failure.message.toLowerCase(), ...messagesOf(failure.cause)] : []

/** The end of what the skill pack says, and not of what is said whenever it can't be asked. */
const unreadable = "template analysis failed"
const source = ["template analysis did not find any slides", "template source must be"]
const timeout = ["the model did not answer"]

const obstacleIn = (failure: unknown): WorkObstacle | undefined => {
  if (!(failure instanceof VanteloWorkflowExecutionError)) {
    return failure instanceof Error ? obstacleIn(failure.cause) : undefined
  }
  return workObstacles.find((code) => code === failure.failureCode)
}

/** What people hear of a step that failed. The reason may lie below failures that only pass it on. */
export const templateFailureCode = (status: UserTemplateStatus, failure: unknown): string => {
  if (isDiskFull(failure)) return "DISK_FULL"
  const messages = messagesOf(failure)
  const tells = (words: readonly string[]) => messages.some((message) => words.some((each) => message.includes(each)))
  if (status === "ANALYZING") {
    return messages.includes(unreadable) || tells(source) ? TEMPLATE_SOURCE_INVALID : "TEMPLATE_OPERATION_FAILED"
  }
  if (status === "GENERATING") {
    const obstacle = obstacleIn(failure)
    if (obstacle && obstacle !== "MODEL_NETWORK_ERROR") return obstacle
    return tells(timeout) ? "TEMPLATE_GENERATION_TIMEOUT" : "TEMPLATE_GENERATION_FAILED"
  }
  return tells(["preview"]) ? "TEMPLATE_PREVIEW_FAILED" : "TEMPLATE_VALIDATION_BLOCKED"
}
