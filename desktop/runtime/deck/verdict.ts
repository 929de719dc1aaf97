/** What the checker says of one page on its own, and of all pages of a project. */
import type { QualityCheckIssue } from "@vantelo/contracts/quality"
import * as z from "zod"
import { DazUrezidAdapterError } from "../DazUrezidAdapterError.ts"
import { complaintOf, type EndedProcess } from "../process/EndedProcess.ts"
import { countFits, issueCategorySchema, type ReportIssue, type ReportRule } from "./reportSchemas.ts"

export type Verdict = z.infer<typeof verdictSchema>
export const verdictSchema = z.object({
  /** The page or the project folder that was examined. */
  target: z.string(),
  summary: z.object({ errors: z.int() }),
  categories: z.object({ blocking: issueCategorySchema, introduced: issueCategorySchema }),
})

export const verdictRules: readonly ReportRule<{ readonly report: Verdict; readonly exitCode: number }>[] = [
  [({ report }) => countFits(report.categories.blocking), "blocking count mismatch"],
  [({ report }) => countFits(report.categories.introduced), "warning count mismatch"],
  [
    ({ report, exitCode }) => (exitCode === 0) === (report.summary.errors === 0),
    "exit code does not match report summary",
  ],
  [
    ({ report, exitCode }) => exitCode !== 0 || report.categories.blocking.count === 0,
    "blocking issues cannot silently pass",
  ],
]

/** 0 says that there are no errors, 1 that there are some. Everything else is no answer. */
export const requireVerdict = (run: EndedProcess, check: string): 0 | 1 => {
  if (run.termination === "exit" && (run.exitCode === 0 || run.exitCode === 1)) return run.exitCode
  throw new DazUrezidAdapterError("QUALITY_CHECK_FAILED", `DAZ Urezid ${check} failed: ${complaintOf(run)}`)
}

export const issuesOf = ({ categories: { blocking, introduced } }: Verdict): readonly QualityCheckIssue[] => [
  ...normalizeIssues(blocking.issues, "error"),
  ...normalizeIssues(introduced.issues, "warning"),
]

/** With this the skill pack begins its advice on what it draws, but only nearly as the page has it. */
const RECOMMENDATION = "Converter recommendation: "

export const normalizeIssues = (
  issues: readonly ReportIssue[],
  severity: "error" | "warning",
): readonly QualityCheckIssue[] =>
  issues.map(({ message, file, scope }) => {
    const isAdvice = severity === "warning" && message.startsWith(RECOMMENDATION)
    const name = file?.split(/[/\\]/).at(-1)
    return {
      severity: isAdvice ? "info" : severity,
      ...(name?.endsWith(".svg") && { file: name }),
      ...(isAdvice ? { scope: "converter-canonical-form" } : scope !== undefined && { scope }),
      message,
    }
  })
