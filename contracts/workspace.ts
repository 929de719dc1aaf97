import { errorOf, failureOf } from "./envelope.ts"
import { vanteloProjectGetRequestSchema } from "./projectChannels.ts"
import { workObstacles } from "./workObstacles.ts"

/**
 * What the channels of the standard workflow, of quick generation and of the runtime diagnostics share. The other areas
 * whose channels begin with "vantelo:workspace:" have codes of their own.
 */

export const vanteloWorkspaceProjectRequestSchema = vanteloProjectGetRequestSchema

/** Those of whatever may have the agent at work, or files on their way into the project. */
export const workspaceCommandErrors = [
  "INVALID_REQUEST",
  "PROJECT_NOT_FOUND",
  "PROJECT_BUSY",
  "WORK_STOPPED",
  ...workObstacles,
  "WORKSPACE_COMMAND_FAILED",
] as const

export const vanteloWorkspaceIpcErrorSchema = errorOf([
  ...workspaceCommandErrors,
  "WORKSPACE_QUERY_FAILED",
  "RUNTIME_DIAGNOSTIC_FAILED",
])

export const vanteloWorkspaceErrorResponseSchema = failureOf(vanteloWorkspaceIpcErrorSchema)
