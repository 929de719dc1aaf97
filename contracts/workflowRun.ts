import * as z from "zod"
import { identifierSchema, naturalNumber, positiveInteger, timestampSchema, trimmedText } from "./conventions.ts"

/**
 * Long work is a durable run of ordered steps, kept in the product database and taken up again after a restart. These
 * records are what the database holds; the snapshot at the end is what a page sees of it.
 */

export type WorkflowRunStatus = z.infer<typeof workflowRunStatusSchema>
export const workflowRunStatusSchema = z.enum([
  "READY",
  "RUNNING",
  "WAITING_MODEL",
  "WAITING_USER",
  "RETRY_WAIT",
  "PAUSED",
  "RETRYABLE_FAILED",
  "BLOCKED",
  "FAILED_FATAL",
  "COMPLETED",
  "CANCELLED",
])

export type WorkflowStepStatus = z.infer<typeof workflowStepStatusSchema>
export const workflowStepStatusSchema = z.enum([
  "PENDING",
  "RUNNING",
  "WAITING_USER",
  "RETRY_WAIT",
  "RETRYABLE_FAILED",
  "BLOCKED",
  "FAILED_FATAL",
  "SUCCEEDED",
  "CANCELLED",
])

/** The statuses of a step whose last attempt failed. */
export const failureStepStatuses: ReadonlySet<WorkflowStepStatus> = new Set([
  "RETRY_WAIT",
  "RETRYABLE_FAILED",
  "BLOCKED",
  "FAILED_FATAL",
])

export type WorkflowFailureClass = z.infer<typeof workflowFailureClassSchema>
export const workflowFailureClassSchema = z.enum([
  "TRANSIENT",
  "USER_ACTION_REQUIRED",
  "INPUT_INVALID",
  "RUNTIME_UNAVAILABLE",
  "INTEGRITY_FAILURE",
  "INTERNAL",
])

/** What will bring a failed step forward. */
export type WorkflowResumeAction = z.infer<typeof workflowResumeActionSchema>
export const workflowResumeActionSchema = z.enum([
  "AUTO_RETRY",
  "RETRY_STEP",
  "RESUME_STEP",
  "PROVIDE_INPUT",
  "RESTART_APP",
  "EXPORT_DIAGNOSTICS",
  "NONE",
])

/** A fingerprint that is only compared: mostly a SHA-256, but also texts such as "export:" with an id. */
const digestText = trimmedText(1, 256)

export type WorkflowRunRecord = z.infer<typeof workflowRunRecordSchema>
export const workflowRunRecordSchema = z.strictObject({
  id: identifierSchema,
  projectId: identifierSchema,
  routeId: identifierSchema,
  routeVersion: positiveInteger,
  status: workflowRunStatusSchema,
  currentStepKey: identifierSchema.optional(),
  resumeStepKey: identifierSchema.optional(),
  cancelRequestedAt: timestampSchema.optional(),
  lastProgressAt: timestampSchema,
  createdAt: timestampSchema,
  updatedAt: timestampSchema,
  completedAt: timestampSchema.optional(),
})

export const workflowStepRecordBaseSchema = z.strictObject({
  id: identifierSchema,
  runId: identifierSchema,
  stepKey: identifierSchema,
  stepType: identifierSchema,
  stepVersion: positiveInteger,
  ordinal: naturalNumber,
  status: workflowStepStatusSchema,
  attempt: naturalNumber,
  inputDigest: digestText,
  outputDigest: digestText.optional(),
  progress: z.record(z.string(), z.unknown()),
  leaseOwner: identifierSchema.optional(),
  leaseExpiresAt: timestampSchema.optional(),
  startedAt: timestampSchema.optional(),
  heartbeatAt: timestampSchema.optional(),
  nextRetryAt: timestampSchema.optional(),
  failureCode: identifierSchema.optional(),
  failureClass: workflowFailureClassSchema.optional(),
  resumeAction: workflowResumeActionSchema.optional(),
  failureMessage: trimmedText(1, 1000).optional(),
  completedAt: timestampSchema.optional(),
  createdAt: timestampSchema,
  updatedAt: timestampSchema,
})

type StepField = keyof typeof workflowStepRecordBaseSchema.shape

const failureFields = ["failureCode", "failureClass", "resumeAction"] as const

/** What a status promises about its step. No status forbids a field: a pending step may keep those of an earlier attempt. */
const requiredFields: Partial<Record<WorkflowStepStatus, readonly StepField[]>> = {
  RUNNING: ["startedAt", "leaseOwner", "leaseExpiresAt"],
  SUCCEEDED: ["outputDigest", "completedAt"],
  RETRY_WAIT: failureFields,
  RETRYABLE_FAILED: failureFields,
  BLOCKED: failureFields,
  FAILED_FATAL: failureFields,
}

export type WorkflowStepRecord = z.infer<typeof workflowStepRecordSchema>
export const workflowStepRecordSchema = workflowStepRecordBaseSchema.superRefine((step, context) => {
  for (const field of requiredFields[step.status] ?? []) {
    if (step[field] === undefined) {
      context.addIssue({ code: "custom", path: [field], message: `${field} is required` })
    }
  }
})

/** The store lists the steps by ascending `ordinal`. */
export type WorkflowRunWithSteps = z.infer<typeof workflowRunWithStepsSchema>
export const workflowRunWithStepsSchema = z.strictObject({
  run: workflowRunRecordSchema,
  steps: z.array(workflowStepRecordSchema),
})

export type CreateWorkflowStep = z.infer<typeof createWorkflowStepSchema>
export const createWorkflowStepSchema = z.strictObject({
  id: identifierSchema,
  stepKey: identifierSchema,
  stepType: identifierSchema,
  stepVersion: positiveInteger,
  ordinal: naturalNumber,
  inputDigest: digestText,
})

export type CreateWorkflowRun = z.infer<typeof createWorkflowRunSchema>
export const createWorkflowRunSchema = z.strictObject({
  id: identifierSchema,
  projectId: identifierSchema,
  routeId: identifierSchema,
  routeVersion: positiveInteger,
  createdAt: timestampSchema,
  steps: z.array(createWorkflowStepSchema).min(1),
})

/** The failure of a run's current step. Pages translate `messageKey`, "workflow.failure." with the code. */
export type WorkflowFailure = z.infer<typeof workflowFailureSchema>
export const workflowFailureSchema = z.strictObject({
  code: identifierSchema,
  class: workflowFailureClassSchema,
  messageKey: identifierSchema,
  /** What the agent has said, where that is the reason, or the document that can't be read. */
  words: trimmedText(1, 1000).optional(),
  resumeAction: workflowResumeActionSchema,
})

export type WorkflowSnapshot = z.infer<typeof workflowSnapshotSchema>
export const workflowSnapshotSchema = z.strictObject({
  schemaVersion: z.literal(1),
  runId: identifierSchema,
  routeId: identifierSchema,
  routeVersion: positiveInteger,
  status: workflowRunStatusSchema,
  currentStep: z.strictObject({ key: identifierSchema, type: identifierSchema, attempt: naturalNumber }).optional(),
  progress: z.strictObject({
    completedPages: naturalNumber,
    totalPages: naturalNumber,
    completedSteps: naturalNumber,
    totalSteps: naturalNumber,
  }),
  lastProgressAt: timestampSchema,
  lastHeartbeatAt: timestampSchema.optional(),
  nextRetryAt: timestampSchema.optional(),
  /** Always true: the run goes on after the next start. */
  canCloseSafely: z.literal(true),
  actions: z.strictObject({
    cancel: z.boolean(),
    retry: z.boolean(),
    resume: z.boolean(),
    exportDiagnostics: z.boolean(),
  }),
  failure: workflowFailureSchema.optional(),
})
