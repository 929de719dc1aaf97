/*
 * Describes how a page loads, starts and stops the generation of a deck, and what it gets back.
 * The three channels answer with the same workspace record, which holds the project's state, the
 * activity under way, an optional workflow snapshot and whether starting and stopping are
 * possible. The start and stop requests are the plain ones extended by the API version, so a limit
 * set on the plain request also holds on the channel.
 */
import * as z from "zod"
import { capabilityOf } from "./capability.ts"
import { channel } from "./channel.ts"
import { naturalNumber, nonEmptyString, positiveInteger, timestampSchema, trimmedText } from "./conventions.ts"
import { apiVersionSchema, responseOf } from "./envelope.ts"
import { projectStatusSchema } from "./project.ts"
import { workflowResumeActionSchema, workflowSnapshotSchema } from "./workflowRun.ts"
import { vanteloWorkspaceErrorResponseSchema, vanteloWorkspaceProjectRequestSchema } from "./workspace.ts"

/** Making a deck from one prompt. A standard project shows and steers the generation of its deck through the same records. */

export const QUICK_GENERATION_DEFAULT_PAGE_COUNT = 3
/**
 * Both bounds are inclusive and apply to the start request. The workspace's own `pageCount` isn't
 * held to them, as it may be 0.
 */
export const QUICK_GENERATION_MIN_PAGE_COUNT = 3
export const QUICK_GENERATION_MAX_PAGE_COUNT = 20

export type QuickGenerationCapability = z.infer<typeof quickGenerationCapabilitySchema>
/**
 * The reasons are limited to these two, so a reason from another area is refused.
 */
export const quickGenerationCapabilitySchema = capabilityOf(
  z.enum(["AGENT_TOOLS_UNAVAILABLE", "PROJECT_STATE_UNAVAILABLE"]),
)

export type QuickGenerationActivity = z.infer<typeof quickGenerationActivitySchema>
/**
 * Just `state` and `completedToolCalls` are required. The schema doesn't tie the optional fields
 * to a state: "retry-wait" parses without `nextRetryAt`, and "failed" without `failureReason`, so
 * readers must allow for their absence.
 */
export const quickGenerationActivitySchema = z.strictObject({
  state: z.enum([
    "ready",
    "running",
    "waiting-model",
    "waiting-user",
    "retry-wait",
    "paused",
    "completed",
    "retryable-failed",
    "blocked",
    "failed-fatal",
    "cancelled",
    "failed",
  ]),
  step: z.enum(["preparing", "authoring", "quality", "export", "finalizing"]).optional(),
  completedToolCalls: naturalNumber,
  completedPages: naturalNumber.optional(),
  totalPages: positiveInteger.optional(),
  /** When the current step started and last changed. */
  startedAt: timestampSchema.optional(),
  updatedAt: timestampSchema.optional(),
  failureReason: z.enum(["SESSION_FAILED", "SESSION_INCOMPLETE", "QUALITY_BLOCKED"]).optional(),
  runId: nonEmptyString.optional(),
  stepKey: nonEmptyString.optional(),
  attempt: naturalNumber.optional(),
  lastProgressAt: timestampSchema.optional(),
  nextRetryAt: timestampSchema.optional(),
  resumeAction: workflowResumeActionSchema.optional(),
  /** The base URL of the chosen model, where nobody answers while the agent waits for it. */
  unreachableModel: nonEmptyString.optional(),
})

export type QuickGenerationWorkspace = z.infer<typeof quickGenerationWorkspaceSchema>
/**
 * A strict object: a field added by the sender must be added here too, or the whole workspace is
 * refused.
 */
export const quickGenerationWorkspaceSchema = z.strictObject({
  projectId: nonEmptyString,
  projectRevision: naturalNumber,
  projectStatus: projectStatusSchema,
  /** 0 until it is settled how many pages there will be. */
  pageCount: naturalNumber,
  canvasFormat: nonEmptyString,
  activity: quickGenerationActivitySchema,
  workflow: workflowSnapshotSchema.optional(),
  capabilities: z.strictObject({ start: quickGenerationCapabilitySchema, stop: quickGenerationCapabilitySchema }),
})

export type StartQuickGenerationRequest = z.infer<typeof startQuickGenerationRequestSchema>
/**
 * `pageCount` may be left out, and parsing doesn't fill in the default; whoever handles the
 * request has to choose it. Fractions such as 3.5 are refused.
 */
export const startQuickGenerationRequestSchema = z.strictObject({
  projectId: nonEmptyString,
  projectRevision: naturalNumber,
  prompt: trimmedText(1, 4000),
  pageCount: z.int().min(QUICK_GENERATION_MIN_PAGE_COUNT).max(QUICK_GENERATION_MAX_PAGE_COUNT).optional(),
})

/**
 * Stopping names no revision, unlike starting.
 */
export const stopQuickGenerationRequestSchema = z.strictObject({ projectId: nonEmptyString })

/**
 * `extend` keeps the object strict, so an unknown key such as `colour` is reported.
 */
export const vanteloQuickStartRequestSchema = startQuickGenerationRequestSchema.extend({
  schemaVersion: apiVersionSchema,
})
export const vanteloQuickStopRequestSchema = stopQuickGenerationRequestSchema.extend({
  schemaVersion: apiVersionSchema,
})

export const vanteloQuickWorkspaceResponseSchema = responseOf(
  z.object({ quick: quickGenerationWorkspaceSchema }),
  vanteloWorkspaceErrorResponseSchema,
)

/**
 * For the two channels that change something. Loading lists `WORKSPACE_QUERY_FAILED` instead and
 * has no `DISK_FULL`.
 */
const commandErrors = ["INVALID_REQUEST", "PROJECT_NOT_FOUND", "DISK_FULL", "WORKSPACE_COMMAND_FAILED"] as const

/**
 * Starting and stopping return the workspace too, so a page can redraw from the answer without
 * loading again.
 */
export const quickGenerationChannels = {
  quickLoad: channel(
    "vantelo:workspace:quick-load",
    () => vanteloWorkspaceProjectRequestSchema,
    () => vanteloQuickWorkspaceResponseSchema,
    ["INVALID_REQUEST", "PROJECT_NOT_FOUND", "WORKSPACE_QUERY_FAILED"],
  ),
  quickStart: channel(
    "vantelo:workspace:quick-start",
    () => vanteloQuickStartRequestSchema,
    () => vanteloQuickWorkspaceResponseSchema,
    commandErrors,
  ),
  quickStop: channel(
    "vantelo:workspace:quick-stop",
    () => vanteloQuickStopRequestSchema,
    () => vanteloQuickWorkspaceResponseSchema,
    commandErrors,
  ),
}
