import { errorOf, failureOf } from "./envelope.ts"
import { vanteloProjectGetRequestSchema } from "./projectChannels.ts"

/**
 * What the channels of the standard workflow, of quick generation and of the runtime diagnostics share. The other areas
 * whose channels begin with "vantelo:workspace:" have codes of their own.
 */

export const vanteloWorkspaceProjectRequestSchema = vanteloProjectGetRequestSchema

export const vanteloWorkspaceIpcErrorSchema = errorOf([
  "INVALID_REQUEST",
  "PROJECT_NOT_FOUND",
  "PROJECT_BUSY",
  "WORK_STOPPED",
  "DISK_FULL",
  "MODEL_REFUSED",
  "MODEL_NETWORK_ERROR",
  "WORKSPACE_QUERY_FAILED",
  "WORKSPACE_COMMAND_FAILED",
  "RUNTIME_DIAGNOSTIC_FAILED",
])

export const vanteloWorkspaceErrorResponseSchema = failureOf(vanteloWorkspaceIpcErrorSchema)
