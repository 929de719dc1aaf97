import * as z from "zod"
import { timestampSchema, trimmedText } from "./conventions.ts"
import { safeTemplateIdSchema, templateAssetKindSchema, templateRuntimeVersionSchema } from "./projectTemplate.ts"
import { workflowSnapshotSchema } from "./workflowRun.ts"

/** A user template on its way from one of the user's decks to its publication. */

export type UserTemplateStatus = z.infer<typeof userTemplateStatusSchema>
export const userTemplateStatusSchema = z.enum([
  "DRAFT",
  "ANALYZING",
  "WAITING_BRIEF_CONFIRMATION",
  "GENERATING",
  "VALIDATING",
  "WAITING_PUBLICATION",
  "PUBLISHED",
  "PAUSED",
  "FAILED",
  "UNAVAILABLE",
  "NEEDS_UPDATE",
])

/** Make a new template, replace the content of one, or remake one for the running skill pack. */
export const userTemplateOperationSchema = z.enum(["create", "update", "repair"])

/** The statuses that a pause interrupts and a resume returns to. */
export type UserTemplateResumableStatus = z.infer<typeof userTemplateResumableStatusSchema>
export const userTemplateResumableStatusSchema = z.enum([
  "DRAFT",
  "ANALYZING",
  "WAITING_BRIEF_CONFIRMATION",
  "GENERATING",
  "VALIDATING",
])

export type UserTemplateIssue = z.infer<typeof userTemplateIssueSchema>
export const userTemplateIssueSchema = z.strictObject({
  severity: z.enum(["error", "warning"]),
  code: trimmedText(1, 120),
  message: trimmedText(1, 1000),
  suggestedAction: trimmedText(1, 500).optional(),
})

/** What kind of template the analysis of the deck suggests, and why. */
export type UserTemplateRecommendation = z.infer<typeof userTemplateRecommendationSchema>
export const userTemplateRecommendationSchema = z.strictObject({
  kind: templateAssetKindSchema,
  title: trimmedText(1, 160),
  rationale: trimmedText(1, 1000),
  evidence: z.array(trimmedText(1, 240)).max(20),
  slideCount: z.int().min(1).max(1000).optional(),
})

export type UserTemplateActivity = z.infer<typeof userTemplateActivitySchema>
export const userTemplateActivitySchema = z
  .strictObject({
    phase: z.enum([
      "ANALYZING_SOURCE",
      "PREPARING_TEMPLATE",
      "CONNECTING_MODEL",
      "GENERATING_STRUCTURE",
      "SUBMITTING_RESULT",
      "VALIDATING_TEMPLATE",
    ]),
    stageStartedAt: timestampSchema,
    lastActivityAt: timestampSchema,
    completedPages: z.int().min(0).max(20).optional(),
    totalPages: z.int().min(1).max(20).optional(),
  })
  .refine(({ completedPages, totalPages }) => (completedPages === undefined) === (totalPages === undefined), {
    message: "completedPages and totalPages must be provided together",
  })
  .refine(({ completedPages = -Infinity, totalPages = Infinity }) => completedPages <= totalPages, {
    message: "completedPages cannot exceed totalPages",
  })

export type UserTemplateDraft = z.infer<typeof userTemplateDraftSchema>
export const userTemplateDraftSchema = z
  .strictObject({
    schemaVersion: z.literal(1),
    /** The id under which the template will be published. */
    id: safeTemplateIdSchema("Template Draft ID must be safe"),
    operation: userTemplateOperationSchema,
    status: userTemplateStatusSchema,
    runtimeVersion: templateRuntimeVersionSchema,
    /** Whether work on this draft runs right now. Only answers to pages tell it. */
    executionStatus: z.enum(["RUNNING", "IDLE"]).optional(),
    pausedFrom: userTemplateResumableStatusSchema.optional(),
    /** The published template that this draft will replace. */
    templateId: safeTemplateIdSchema("Template ID must be safe").optional(),
    suggestedName: trimmedText(1, 160).optional(),
    brief: trimmedText(0, 2000).optional(),
    recommendation: userTemplateRecommendationSchema.optional(),
    activity: userTemplateActivitySchema.optional(),
    workflow: workflowSnapshotSchema.optional(),
    warnings: z.array(userTemplateIssueSchema).max(100),
    /** What of the source deck the template keeps. */
    retainedContent: z.array(trimmedText(1, 240)).max(100).optional(),
    createdAt: timestampSchema,
    updatedAt: timestampSchema,
  })
  .refine(({ status, pausedFrom }) => status !== "PAUSED" || pausedFrom, {
    path: ["pausedFrom"],
    message: "pausedFrom is required while paused",
  })
  .refine(({ status, pausedFrom }) => status === "PAUSED" || !pausedFrom, {
    path: ["pausedFrom"],
    message: "pausedFrom is only valid while paused",
  })
