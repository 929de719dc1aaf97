import * as z from "zod"
import {
  naturalNumber,
  nonEmptyString,
  positiveInteger,
  sha256Schema,
  timestampSchema,
  trimmedText,
  uuidSchema,
} from "./conventions.ts"
import { type ProjectStatus, projectStatusSchema } from "./project.ts"
import { svgEditCommandSchema } from "./slideEditing.ts"

/** A deck goes out only after the runtime's final check of its pages: its result, the stored run and the quality centre. */

/** The checker's report, relative to the project folder. */
export const QUALITY_REPORT_RELATIVE_PATH = "validation/svg_quality_report.json"

const reportPath = z.literal(QUALITY_REPORT_RELATIVE_PATH)
const pageFile = z.string().regex(/^[^/\\]+\.svg$/)

/** "info" is advice and counts neither as error nor as warning. */
const severity = z.enum(["error", "warning", "info"])

/** How many issues of a list are of this severity. */
export const countOf = (issues: readonly { severity: z.infer<typeof severity> }[], wanted: "error" | "warning") =>
  issues.filter((issue) => issue.severity === wanted).length

export type QualityCheckIssue = z.infer<typeof qualityCheckIssueSchema>
export const qualityCheckIssueSchema = z.strictObject({
  severity,
  file: pageFile.optional(),
  scope: trimmedText(1, 512).optional(),
  message: trimmedText(1, 4000),
})

interface Report {
  readonly errorCount: number
  readonly reportPath?: string | undefined
  readonly sourceDigest?: string | undefined
}

const isCleanReport = ({ errorCount, reportPath, sourceDigest }: Report) =>
  errorCount === 0 && reportPath !== undefined && sourceDigest !== undefined

/** What the checker returns. */
export type QualityCheckResult = z.infer<typeof qualityCheckResultSchema>
export const qualityCheckResultSchema = z
  .strictObject({
    passed: z.boolean(),
    stage: z.literal("final"),
    checkedPages: naturalNumber,
    errorCount: naturalNumber,
    warningCount: naturalNumber,
    reportPath: reportPath.optional(),
    sourceDigest: sha256Schema.optional(),
    issues: z.array(qualityCheckIssueSchema),
  })
  .refine((result) => !result.passed || isCleanReport(result), {
    message: "Passing quality results require a complete error-free report",
  })
  .refine(({ passed, errorCount }) => passed || errorCount !== 0, {
    path: ["errorCount"],
    message: "Failed quality results require an error",
  })
  .refine(({ issues, errorCount }) => countOf(issues, "error") === errorCount, {
    path: ["errorCount"],
    message: "errorCount must match error issues",
  })
  .refine(({ issues, warningCount }) => countOf(issues, "warning") === warningCount, {
    path: ["warningCount"],
    message: "warningCount must match warning issues",
  })

/** One check of one project revision, never changed once it is stored. */
export type QualityRun = z.infer<typeof qualityRunSchema>
export const qualityRunSchema = z
  .strictObject({
    id: uuidSchema,
    projectId: nonEmptyString,
    projectRevision: naturalNumber,
    status: z.enum(["PASSED", "FAILED"]),
    checkedPages: naturalNumber,
    errorCount: naturalNumber,
    warningCount: naturalNumber,
    reportPath: reportPath.optional(),
    sourceDigest: sha256Schema.optional(),
    createdAt: timestampSchema,
  })
  .refine((run) => run.status !== "PASSED" || isCleanReport(run), {
    message: "Passing quality runs require an error-free bound report",
  })
  .refine(({ status, errorCount }) => status !== "FAILED" || errorCount !== 0, {
    path: ["errorCount"],
    message: "Failed quality runs require an error",
  })
  .refine(({ reportPath, sourceDigest }) => (reportPath === undefined) === (sourceDigest === undefined), {
    message: "Quality report path and source digest must be stored together",
  })

const statusesAfterCheck: readonly ProjectStatus[] = ["READY_FOR_REVIEW", "EXPORTING", "COMPLETED"]

/**
 * Whether a run still speaks for its project. A passing run outlives the changes of status that review and export bring,
 * a failing one only speaks for its own revision, and a return to generation outdates both.
 */
export const isQualityRunCurrent = (run: QualityRun, projectRevision: number, projectStatus: ProjectStatus) =>
  run.projectRevision === projectRevision ||
  (run.status === "PASSED" && run.projectRevision < projectRevision && statusesAfterCheck.includes(projectStatus))

export const qualityIssueResolutionSchema = z.enum(["OPEN", "IGNORED"])

/** An issue of a stored run. The file that the checker named may be that of no slide. */
export type QualityCenterIssue = z.infer<typeof qualityCenterIssueSchema>
export const qualityCenterIssueSchema = z
  .strictObject({
    id: uuidSchema,
    runId: uuidSchema,
    projectId: nonEmptyString,
    slideId: uuidSchema.optional(),
    pageIndex: positiveInteger.optional(),
    pageKey: z
      .string()
      .regex(/^P\d{2,}$/)
      .optional(),
    file: pageFile.optional(),
    severity,
    scope: trimmedText(1, 512).optional(),
    message: trimmedText(1, 4000),
    resolution: qualityIssueResolutionSchema,
    createdAt: timestampSchema,
    /** Whoever ignores the issue names this time, so that two cannot do so at once. */
    updatedAt: timestampSchema,
  })
  .refine(
    ({ slideId, pageIndex, pageKey }) =>
      new Set([slideId, pageIndex, pageKey].map((part) => part === undefined)).size === 1,
    { message: "Quality issue slide location must be complete" },
  )
  .refine(({ resolution, severity }) => resolution !== "IGNORED" || severity === "warning", {
    path: ["resolution"],
    message: "Only quality warnings can be ignored",
  })

const snapshotFields = z.strictObject({
  projectId: nonEmptyString,
  projectRevision: naturalNumber,
  projectStatus: projectStatusSchema,
  run: qualityRunSchema.optional(),
  issues: z.array(qualityCenterIssueSchema),
  isCurrent: z.boolean(),
})

/** The rules between a snapshot, its run and its issues. Ignored warnings still count. */
export const refineQualityCenterSnapshot = (
  { run, issues, isCurrent, ...project }: z.infer<typeof snapshotFields>,
  context: z.RefinementCtx,
) => {
  const rule = (holds: boolean, message: string, ...path: string[]) => {
    if (!holds) context.addIssue({ code: "custom", path, message })
  }
  if (!run) {
    return rule(issues.length === 0 && !isCurrent, "An empty quality center cannot contain current issues")
  }
  rule(run.projectId === project.projectId, "Quality Run belongs to another Project", "run")
  rule(
    isCurrent === isQualityRunCurrent(run, project.projectRevision, project.projectStatus),
    "Quality Run currency is inconsistent",
    "isCurrent",
  )
  rule(
    issues.every((issue) => issue.projectId === project.projectId && issue.runId === run.id),
    "Quality issues belong to another Run",
    "issues",
  )
  rule(
    countOf(issues, "error") === run.errorCount && countOf(issues, "warning") === run.warningCount,
    "Quality issue counts are inconsistent",
    "issues",
  )
}

/** A project's latest run with its issues: errors first, within them those of no page, then by page. */
export type QualityCenterSnapshot = z.infer<typeof qualityCenterSnapshotSchema>
export const qualityCenterSnapshotSchema = snapshotFields.superRefine(refineQualityCenterSnapshot)

export type IgnoreQualityWarningRequest = z.infer<typeof ignoreQualityWarningRequestSchema>
export const ignoreQualityWarningRequestSchema = z.strictObject({
  projectId: nonEmptyString,
  projectRevision: naturalNumber,
  runId: uuidSchema,
  issueId: uuidSchema,
  expectedUpdatedAt: timestampSchema,
})

export type RequestQualityIssueAiFix = z.infer<typeof requestQualityIssueAiFixSchema>
export const requestQualityIssueAiFixSchema = z.strictObject({
  projectId: nonEmptyString,
  projectRevision: naturalNumber,
  runId: uuidSchema,
  issueId: uuidSchema,
})

export const applyQualityIssueAiFixSchema = requestQualityIssueAiFixSchema.extend({
  commands: z.array(svgEditCommandSchema).min(1).max(200),
})
