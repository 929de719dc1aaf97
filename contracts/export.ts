import * as z from "zod"
import { channel, channelsWith } from "./channel.ts"
import {
  naturalNumber,
  nonEmptyString,
  positiveInteger,
  sha256Schema,
  timestampSchema,
  trimmedText,
  utcTimestampSchema,
  uuidSchema,
} from "./conventions.ts"
import { errorOf, failureOf, responseOf, strictResponseOf } from "./envelope.ts"
import { vanteloProjectGetRequestSchema } from "./projectChannels.ts"

/**
 * Every export becomes a version of its own inside the project folder, numbered from 1 and never changed, and is then
 * copied to the place that the user chose. A long one runs as a task that pages follow.
 */

export const EXPORT_STATUS_VALUES = ["SUCCEEDED"] as const
export const exportStatusSchema = z.enum(EXPORT_STATUS_VALUES)

/** A file that the runtime made and that is no version yet. */
export type ExportArtifactResult = z.infer<typeof exportArtifactResultSchema>
export const exportArtifactResultSchema = z
  .strictObject({
    stagedPptxPath: z.string().regex(/^\.workflow-staging\/export-v\d{3,}-[0-9a-f-]+\.pptx$/),
    stagedReportPath: z.string().regex(/^\.workflow-staging\/export-v\d{3,}-[0-9a-f-]+\.report\.json$/),
    pageCount: positiveInteger,
    fileSize: positiveInteger,
    postflightStatus: z.enum(["passed", "passed-with-warnings"]),
    sourceDigest: sha256Schema,
    warnings: z.array(nonEmptyString),
  })
  .refine(({ postflightStatus, warnings }) => postflightStatus !== "passed" || warnings.length === 0, {
    path: ["warnings"],
    message: "Passing exports cannot contain warnings",
  })
  .refine(({ postflightStatus, warnings }) => postflightStatus !== "passed-with-warnings" || warnings.length > 0, {
    path: ["warnings"],
    message: "Warning exports require warning details",
  })

/** Where a version keeps its deck and the report on it, relative to the project folder. */
export const exportVersionPaths = (version: number) => {
  const name = `v${String(version).padStart(3, "0")}`
  return { pptxPath: `exports/${name}.pptx`, reportPath: `validation/${name}.report.json` }
}

export type ExportVersion = z.infer<typeof exportVersionSchema>
export const exportVersionSchema = z
  .strictObject({
    id: uuidSchema,
    projectId: nonEmptyString,
    version: positiveInteger,
    pptxPath: z.string().regex(/^exports\/v\d{3,}\.pptx$/),
    reportPath: z.string().regex(/^validation\/v\d{3,}\.report\.json$/),
    pageCount: positiveInteger,
    fileSize: positiveInteger,
    status: exportStatusSchema,
    warnings: z.array(nonEmptyString),
    /** Stands for the checked content: an export of the same content may reuse the version. */
    sourceDigest: sha256Schema,
    dazUrezidVersion: nonEmptyString,
    createdAt: timestampSchema,
  })
  .refine(
    ({ version, pptxPath, reportPath }) => {
      const expected = exportVersionPaths(version)
      return pptxPath === expected.pptxPath && reportPath === expected.reportPath
    },
    { path: ["version"], message: "Export paths must match the version" },
  )

export const exportHistoryQualityStatusSchema = z.enum(["PASSED", "PASSED_WITH_WARNINGS"])

/** A version as the history lists it. */
export type ExportVersionSummary = z.infer<typeof exportVersionSummarySchema>
export const exportVersionSummarySchema = z
  .strictObject({
    id: uuidSchema,
    version: positiveInteger,
    pageCount: positiveInteger,
    fileSize: positiveInteger,
    qualityStatus: exportHistoryQualityStatusSchema,
    warningCount: naturalNumber,
    sourceDigest: sha256Schema,
    dazUrezidVersion: nonEmptyString,
    isLatest: z.boolean(),
    calibrationVersionId: uuidSchema.optional(),
    evidenceId: uuidSchema.optional(),
    qualityRunId: uuidSchema.optional(),
    confirmationId: uuidSchema.optional(),
    /** Exported without a calibration version, and so without any of the four links above. */
    legacySnapshot: z.boolean(),
    createdAt: timestampSchema,
  })
  .refine(({ qualityStatus, warningCount }) => (qualityStatus === "PASSED_WITH_WARNINGS") === warningCount > 0, {
    path: ["qualityStatus"],
    message: "Quality status must match warnings",
  })
  .refine(
    ({ legacySnapshot, calibrationVersionId, evidenceId, qualityRunId, confirmationId }) =>
      [calibrationVersionId, evidenceId, qualityRunId, confirmationId].every(
        (link) => (link === undefined) === legacySnapshot,
      ),
    { path: ["legacySnapshot"], message: "Export Snapshot links must be complete" },
  )

/** All versions of a project, newest first. */
export type ExportHistorySnapshot = z.infer<typeof exportHistorySnapshotSchema>
export const exportHistorySnapshotSchema = z
  .strictObject({
    projectId: nonEmptyString,
    latestExportId: uuidSchema.optional(),
    versions: z.array(exportVersionSummarySchema),
  })
  .refine(({ versions, latestExportId }) => versions.length > 0 || latestExportId === undefined, {
    path: ["latestExportId"],
    message: "Empty history cannot have a latest export",
  })
  .refine(
    ({ versions, latestExportId }) => {
      const latest = versions.filter(({ isLatest }) => isLatest)
      return versions.length === 0 || (latest.length === 1 && latest[0]?.id === latestExportId)
    },
    { path: ["latestExportId"], message: "Latest export must match exactly one version" },
  )
  .superRefine(({ versions }, context) => {
    versions.forEach(({ version }, index) => {
      const newer = versions[index - 1]
      if (newer && newer.version <= version) {
        context.addIssue({
          code: "custom",
          path: ["versions", index],
          message: "Export history must be newest first",
        })
      }
    })
  })

export type VanteloExportWorkspace = z.infer<typeof vanteloExportWorkspaceSchema>
export const vanteloExportWorkspaceSchema = z.strictObject({
  projectRevision: naturalNumber,
  canExport: z.boolean(),
  history: exportHistorySnapshotSchema,
})

/** What became of a file that was to reach the user. */
export type VanteloExportDelivery = z.infer<typeof vanteloExportDeliverySchema>
export const vanteloExportDeliverySchema = z.discriminatedUnion("status", [
  z.strictObject({ status: z.literal("CANCELLED") }),
  z.strictObject({ status: z.literal("SAVED"), destinationPath: trimmedText(1, 4096) }),
  z.strictObject({ status: z.literal("OPENED") }),
  z.strictObject({ status: z.literal("REVEALED") }),
])

const finalStatuses: readonly string[] = ["SAVED", "CANCELLED", "FAILED"]

/** An export in the background. It lives as long as the application runs. */
export type VanteloExportTask = z.infer<typeof vanteloExportTaskSchema>
export const vanteloExportTaskSchema = z
  .strictObject({
    taskId: uuidSchema,
    projectId: trimmedText(1, 128),
    projectRevision: naturalNumber,
    status: z.enum(["RUNNING", "CANCELLING", "SAVED", "CANCELLED", "FAILED"]),
    phase: z.enum(["GENERATING", "VALIDATING", "DELIVERING", "FINISHED"]),
    progress: z.strictObject({ completedSteps: naturalNumber.max(3), totalSteps: z.literal(3) }),
    canCancel: z.boolean(),
    startedAt: utcTimestampSchema,
    updatedAt: utcTimestampSchema,
    delivery: vanteloExportDeliverySchema.optional(),
    failure: z
      .strictObject({ code: z.enum(["DISK_FULL", "DESTINATION_BLOCKED", "WORDS_LOST", "WORKSPACE_COMMAND_FAILED"]) })
      .optional(),
  })
  .refine(({ status, phase }) => finalStatuses.includes(status) === (phase === "FINISHED"), {
    path: ["phase"],
    message: "Export task phase does not match status",
  })
  .refine(({ status, phase, canCancel }) => canCancel === (status === "RUNNING" && phase !== "DELIVERING"), {
    path: ["canCancel"],
    message: "Export task cancellation state is invalid",
  })
  .refine(({ status, delivery }) => status !== "SAVED" || delivery?.status === "SAVED", {
    path: ["delivery"],
    message: "Saved export task requires delivery",
  })
  .refine(({ status, delivery }) => status !== "CANCELLED" || delivery?.status === "CANCELLED", {
    path: ["delivery"],
    message: "Cancelled export task requires delivery",
  })
  .refine(({ status, failure }) => status !== "FAILED" || failure !== undefined, {
    path: ["failure"],
    message: "Failed export task requires failure",
  })

export const vanteloExportPresentationRequestSchema = vanteloProjectGetRequestSchema.extend({
  projectRevision: naturalNumber,
  /** The version whose evidence and confirmation the export is linked to. */
  calibrationVersionId: uuidSchema.optional(),
})
export const vanteloExportVersionRequestSchema = vanteloProjectGetRequestSchema.extend({ exportId: uuidSchema })
export const vanteloExportTaskRequestSchema = vanteloProjectGetRequestSchema

export const vanteloExportErrorResponseSchema = failureOf(
  errorOf([
    "INVALID_REQUEST",
    "PROJECT_NOT_FOUND",
    "EXPORT_TASK_NOT_FOUND",
    "DISK_FULL",
    "DESTINATION_BLOCKED",
    "WORKSPACE_QUERY_FAILED",
    "WORKSPACE_COMMAND_FAILED",
  ]),
)

export const vanteloExportCommandResponseSchema = responseOf(
  z.strictObject({ export: vanteloExportWorkspaceSchema, delivery: vanteloExportDeliverySchema }),
  vanteloExportErrorResponseSchema,
)
export const vanteloExportActionResponseSchema = responseOf(
  z.strictObject({ delivery: vanteloExportDeliverySchema }),
  vanteloExportErrorResponseSchema,
)
export const vanteloExportTaskResponseSchema = strictResponseOf(
  z.strictObject({ task: vanteloExportTaskSchema }),
  vanteloExportErrorResponseSchema,
)

/** Those of whatever writes a deck to a place that its user has chosen. */
export const exportErrors = [
  "INVALID_REQUEST",
  "PROJECT_NOT_FOUND",
  "DISK_FULL",
  "DESTINATION_BLOCKED",
  "WORKSPACE_COMMAND_FAILED",
] as const
const taskErrors = ["INVALID_REQUEST", "EXPORT_TASK_NOT_FOUND"] as const

const versionCommand = channelsWith(() => vanteloExportActionResponseSchema, exportErrors)

export const exportChannels = {
  exportPresentation: channel(
    "vantelo:workspace:export-presentation",
    () => vanteloExportPresentationRequestSchema,
    () => vanteloExportCommandResponseSchema,
    exportErrors,
  ),
  exportStart: channel(
    "vantelo:workspace:export-start",
    () => vanteloExportPresentationRequestSchema,
    () => vanteloExportTaskResponseSchema,
    exportErrors,
  ),
  exportTask: channel(
    "vantelo:workspace:export-task",
    () => vanteloExportTaskRequestSchema,
    () => vanteloExportTaskResponseSchema,
    taskErrors,
  ),
  exportCancel: channel(
    "vantelo:workspace:export-cancel",
    () => vanteloExportTaskRequestSchema,
    () => vanteloExportTaskResponseSchema,
    taskErrors,
  ),
  exportSaveAs: versionCommand("vantelo:workspace:export-save-as", () => vanteloExportVersionRequestSchema),
  exportOpen: versionCommand("vantelo:workspace:export-open", () => vanteloExportVersionRequestSchema),
  exportReveal: versionCommand("vantelo:workspace:export-reveal", () => vanteloExportVersionRequestSchema),
}
