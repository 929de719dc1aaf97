import { naturalNumber, nonEmptyString, positiveInteger, text, uuidSchema } from "@vantelo/contracts/conventions"
import { slidePageRoleSchema } from "@vantelo/contracts/generatedSlide"
import { qualityCenterIssueSchema } from "@vantelo/contracts/quality"
import * as z from "zod"

/** What the presentation tools answer. */

const pageKey = z.string().regex(/^P\d{2,}$/)

export const skillPackCapabilitySchema = z.enum([
  "generate-pptx",
  "generate-pptx.quick",
  "generate-pptx.beautify",
  "edit-native-pptx",
  "create-template",
])

export type RuntimeCapabilitiesResult = z.infer<typeof runtimeCapabilitiesResultSchema>
export const runtimeCapabilitiesResultSchema = z.strictObject({
  projectId: nonEmptyString,
  runtimeVersion: nonEmptyString,
  capabilities: z.array(skillPackCapabilitySchema),
})

export type PageSaveResult = z.infer<typeof pageSaveResultSchema>
export const pageSaveResultSchema = z.strictObject({
  projectId: nonEmptyString,
  pageKey,
  pageNumber: positiveInteger,
  totalPages: positiveInteger.max(200),
  role: slidePageRoleSchema,
  relativePath: z.string().regex(/^svg_output\/[0-9]+_[a-z]+\.svg$/),
})

export type QualityToolResult = z.infer<typeof qualityToolResultSchema>
export const qualityToolResultSchema = z.strictObject({
  projectId: nonEmptyString,
  projectRevision: naturalNumber,
  runId: uuidSchema,
  projectStatus: z.enum(["READY_FOR_REVIEW", "GENERATING"]),
  passed: z.boolean(),
  checkedPages: naturalNumber,
  errorCount: naturalNumber,
  warningCount: naturalNumber,
  issues: z.array(qualityCenterIssueSchema),
})

export type QualityRepairResult = z.infer<typeof qualityRepairResultSchema>
export const qualityRepairResultSchema = z.strictObject({
  projectId: nonEmptyString,
  projectRevision: naturalNumber,
  slideId: uuidSchema,
  pageIndex: positiveInteger,
  pageKey,
})

export type AiSlideEditResult = z.infer<typeof aiSlideEditResultSchema>
export const aiSlideEditResultSchema = z.strictObject({
  projectId: nonEmptyString,
  slideId: uuidSchema,
  proposalId: uuidSchema,
  risk: z.enum(["LOW", "HIGH"]),
  status: z.enum(["READY", "PARTIAL", "ACCEPTED"]),
  summary: text(1, 2000),
})

export type FillPlanResult = z.infer<typeof fillPlanResultSchema>
export const fillPlanResultSchema = z.strictObject({
  projectId: nonEmptyString,
  revision: naturalNumber,
  slideCount: positiveInteger,
})

export type ExportToolResult = z.infer<typeof exportToolResultSchema>
export const exportToolResultSchema = z.strictObject({
  projectId: nonEmptyString,
  projectStatus: z.literal("COMPLETED"),
  exportId: uuidSchema,
  version: positiveInteger,
  pageCount: positiveInteger,
  fileSize: positiveInteger,
  warnings: z.array(nonEmptyString),
})
