import type { QualityCheckIssue } from "@vantelo/contracts/quality"
import * as z from "zod"
import { samePath } from "../../files/paths.ts"
import { countFits, issueCategorySchema, type ReportIssue, type ReportRule, requireRules } from "./reportSchemas.ts"

/** What the quality checker writes about all pages of a project. */
export type QualityReport = z.infer<typeof qualityReportSchema>
export const qualityReportSchema = z.object({
  /** The project folder that was examined. */
  target: z.string(),
  summary: z.object({ total: z.int(), errors: z.int() }),
  categories: z.object({ blocking: issueCategorySchema, introduced: issueCategorySchema }),
  source_fingerprint: z.object({
    file_count: z.int(),
    files: z.array(z.object({ file: z.string() })),
    digest: z.string(),
  }),
})

interface Facts {
  readonly report: QualityReport
  readonly projectPath: string
  readonly exitCode: number
}

const rules: readonly ReportRule<Facts>[] = [
  [({ report, projectPath }) => samePath(report.target, projectPath), "report target does not match project"],
  [({ report }) => countFits(report.categories.blocking), "blocking count mismatch"],
  [({ report }) => countFits(report.categories.introduced), "warning count mismatch"],
  [({ report: { source_fingerprint: pages } }) => pages.file_count === pages.files.length, "file count mismatch"],
  [
    ({ report, exitCode }) => (exitCode === 0) === (report.summary.errors === 0),
    "exit code does not match report summary",
  ],
  [
    ({ report, exitCode }) => exitCode !== 0 || report.categories.blocking.count === 0,
    "blocking issues cannot silently pass",
  ],
]

/** Fails on the first contradiction in a report, or between it and how the checker ended. */
export const validateReportContract = (report: QualityReport, projectPath: string, exitCode: number): void =>
  requireRules(rules, { report, projectPath, exitCode })

/** With this the skill pack begins its advice on what it draws, but only nearly as the page has it. */
const RECOMMENDATION = "Converter recommendation: "

export const normalizeIssues = (
  issues: readonly ReportIssue[],
  severity: "error" | "warning",
): readonly QualityCheckIssue[] => issues.map((issue) => normalizeIssue(issue, severity))

const normalizeIssue = ({ message, file, scope }: ReportIssue, severity: "error" | "warning"): QualityCheckIssue => {
  const isAdvice = severity === "warning" && message.startsWith(RECOMMENDATION)
  const name = file?.split(/[/\\]/).at(-1)
  return {
    severity: isAdvice ? "info" : severity,
    ...(name?.endsWith(".svg") && { file: name }),
    ...(isAdvice ? { scope: "converter-canonical-form" } : scope !== undefined && { scope }),
    message,
  }
}
