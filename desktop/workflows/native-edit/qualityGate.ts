import { normalize } from "node:path"
import { naturalNumber } from "@vantelo/contracts/conventions"
import * as z from "zod"
import { DazUrezidAdapterError } from "../../runtime/DazUrezidAdapterError.ts"

const reportSchema = z.object({
  target: z.string(),
  summary: z.object({ errors: naturalNumber }),
  categories: z.object({
    blocking: z.object({ count: naturalNumber, issues: z.array(z.object({ message: z.string() })) }),
  }),
})

const ENLARGE = "shorten or reflow the edited text, or enlarge its owning frame"

/** Whether the checker says no more than that a text is too wide, which its user may accept. These are the checker's words. */
export const isTextCapacityIssue = (message: string): boolean => {
  if (!message.startsWith("<text>") || !/overflow horizontal \d+(\.\d+)?%/.test(message)) return false
  const leavesFrame =
    message.includes(" exceeds owning frame ") &&
    message.includes(" data-pptx-frame on the horizontal axis:") &&
    message.endsWith(ENLARGE)
  const leavesSlide =
    message.includes(" exceeds the root viewBox on the horizontal axis:") &&
    message.includes("move or reflow the text until its estimated bounds stay on-page") &&
    /chars fit in \d+(\.\d+)? px$/.test(message)
  return leavesFrame || leavesSlide
}

/** The faults that nobody has accepted. Fails when the report isn't one of this check. */
export const evaluateNativeEditQualityReport = (
  text: string,
  workspace: string,
  acceptedWarningCodes: readonly string[],
): readonly string[] => {
  const { target, summary, categories } = reportSchema.parse(JSON.parse(text))
  const { count, issues } = categories.blocking
  if (normalize(target) !== normalize(workspace)) throw new Error("quality report target does not match workspace")
  if (count !== issues.length) throw new Error("quality report blocking count mismatch")
  if (count === 0 || summary.errors === 0) throw new Error("quality report does not explain the failed process")
  const messages = issues.map(({ message }) => message)
  return acceptedWarningCodes.includes("text_capacity") && messages.every(isTextCapacityIssue) ? [] : messages
}

export const requireAcceptedQuality = (...report: Parameters<typeof evaluateNativeEditQualityReport>): void => {
  const faults = evaluateNativeEditQualityReport(...report)
  if (faults.length === 0) return
  const message = `Native fill quality check found ${faults.length} unaccepted blocking issue(s)`
  throw new DazUrezidAdapterError("NATIVE_FILL_APPLY_FAILED", message, { cause: faults })
}
