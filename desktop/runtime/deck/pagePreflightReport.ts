/*
 * Describes the report on a single page and tests whether it agrees with itself, with the page
 * that was checked and with the checker's exit code. The schema settles the shape; the rules then
 * compare fields, and the first broken one is thrown as an error. The expected summary is worked
 * out again from the issues.
 */
import * as z from "zod"
import { samePath } from "../../files/paths.ts"
import { type ReportIssue, type ReportRule, requireRules } from "./reportSchemas.ts"
import { verdictRules, verdictSchema } from "./verdict.ts"

/** What the checker writes about one page on its own. Its summary counts files, not issues. */
export type PagePreflightReport = z.infer<typeof pagePreflightReportSchema>
export const pagePreflightReportSchema = verdictSchema.extend({
  summary: z.object({ errors: z.int(), warnings: z.int() }),
})

interface Facts {
  readonly report: PagePreflightReport
  readonly candidate: string
  readonly exitCode: number
}

/**
 * The report is about one page, so any file name is taken to mean that page.
 */
const namesFile = ({ file }: ReportIssue) => file !== undefined
const withoutFile = (issues: readonly ReportIssue[]) => issues.filter((issue) => !namesFile(issue)).length

/**
 * Issues that name a file count as one together, the others singly: two for a.svg and one without
 * a file make 1 + 1 = 2 errors.
 */
const errorsOf = ({ categories: { blocking } }: PagePreflightReport) =>
  Number(blocking.issues.some(namesFile)) + withoutFile(blocking.issues)

/** The page counts once, as the worse of the two. */
const warningsOf = ({ categories: { blocking, introduced } }: PagePreflightReport) =>
  Number(!blocking.issues.some(namesFile) && introduced.issues.some(namesFile)) + withoutFile(introduced.issues)

/**
 * Order decides which message is seen, so a report about another page is refused as such before
 * its counts matter.
 */
const rules: readonly ReportRule<Facts>[] = [
  [({ report, candidate }) => samePath(report.target, candidate), "preflight target does not match candidate"],
  [({ report }) => report.summary.errors === errorsOf(report), "error summary mismatch"],
  [({ report }) => report.summary.warnings === warningsOf(report), "warning summary mismatch"],
  ...verdictRules,
]

export const validatePreflightReport = (report: PagePreflightReport, candidate: string, exitCode: number): void =>
  requireRules(rules, { report, candidate, exitCode })
