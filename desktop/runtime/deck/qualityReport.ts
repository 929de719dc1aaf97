import * as z from "zod"
import { samePath } from "../../files/paths.ts"
import { type ReportRule, requireRules } from "./reportSchemas.ts"
import { verdictRules, verdictSchema } from "./verdict.ts"

/** What the quality checker writes about all pages of a project. */
export type QualityReport = z.infer<typeof qualityReportSchema>
export const qualityReportSchema = verdictSchema.extend({
  summary: z.object({ total: z.int(), errors: z.int() }),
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
  [({ report: { source_fingerprint: pages } }) => pages.file_count === pages.files.length, "file count mismatch"],
  ...verdictRules,
]

/** Fails on the first contradiction in a report, or between it and how the checker ended. */
export const validateReportContract = (report: QualityReport, projectPath: string, exitCode: number): void =>
  requireRules(rules, { report, projectPath, exitCode })
