import * as z from "zod"

/** What the reports of the skill pack's scripts have in common. Fields that nobody here reads are dropped. */

export type ReportIssue = z.infer<typeof reportIssueSchema>
export const reportIssueSchema = z.object({
  message: z.string(),
  /** The page that it concerns, by name or path. */
  file: z.string().optional(),
  scope: z.string().optional(),
  /** Why nobody can make out a text, whatever it says: its colours, or the texts that lie on each other. */
  unreadable: z.string().optional(),
})

export const issueCategorySchema = z.object({ count: z.int(), issues: z.array(reportIssueSchema) })

export const countFits = ({ count, issues }: z.infer<typeof issueCategorySchema>) => count === issues.length

/** A rule across the fields of a report, with the failure when it is broken. */
export type ReportRule<Facts> = readonly [isKept: (facts: Facts) => boolean, message: string]

export const requireRules = <Facts>(rules: readonly ReportRule<Facts>[], facts: Facts): void => {
  const broken = rules.find(([isKept]) => !isKept(facts))
  if (broken) throw new Error(broken[1])
}
