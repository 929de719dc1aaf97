/** What there is to do before the deck goes out, the most urgent first. */
import type {
  CalibrationProposal,
  CalibrationQualityIssue,
  DeliveryCalibrationWorkspace,
  DeliveryReadiness,
} from "@vantelo/contracts/calibration"
import { isPendingProposal } from "@vantelo/contracts/isPendingProposal"

type Item = DeliveryCalibrationWorkspace["queue"][number]

type Issue = Pick<CalibrationQualityIssue, "id" | "pageId" | "severity" | "summaryKey">

const issueItem = (kind: "BLOCKING_ISSUE" | "WARNING", { id, pageId, summaryKey }: Issue) => ({
  id: `issue:${id}`.slice(0, 160),
  kind,
  ...(pageId !== undefined && { pageId }),
  title: summaryKey,
  recommendedAction: kind === "WARNING" ? "calibration.queue.warning.action" : "calibration.queue.issue.action",
})

const proposalItem = ({ id, pages }: CalibrationProposal) => ({
  id: `proposal:${id}`,
  kind: "PROPOSAL" as const,
  ...(pages[0] && { pageId: pages[0].pageId }),
  title: "calibration.queue.proposal.title",
  recommendedAction: "calibration.queue.proposal.action",
})

const delivery = (kind: "EXPORT" | "REVIEW_CONFIRM", name: "export" | "review") => ({
  id: `delivery:${name}`,
  kind,
  title: `calibration.queue.${name}.title`,
  recommendedAction: `calibration.queue.${name}.action`,
})

export const buildCalibrationQueue = (
  issues: readonly Issue[],
  proposal: CalibrationProposal | undefined,
  ready: boolean,
): Item[] => {
  const of = (severity: "error" | "warning") => issues.filter((issue) => issue.severity === severity)
  const items = [
    ...of("error").map((issue) => issueItem("BLOCKING_ISSUE", issue)),
    ...(proposal && isPendingProposal(proposal) ? [proposalItem(proposal)] : []),
    ...of("warning").map((issue) => issueItem("WARNING", issue)),
  ]
  const rest = ready ? delivery("EXPORT", "export") : delivery("REVIEW_CONFIRM", "review")
  return (items.length > 0 ? items : [rest]).map((item, priority) => ({ ...item, priority }))
}

interface DeliveryFacts {
  readonly pendingProposal: boolean
  readonly openErrorCount: number
  readonly unacceptedWarningCount: number
  readonly alreadyExported: boolean
}

export const calculateDeliveryReadiness = (facts: DeliveryFacts): DeliveryReadiness => {
  const { pendingProposal, alreadyExported, openErrorCount, unacceptedWarningCount } = facts
  const delivered = alreadyExported ? "EXPORTED" : "READY"
  const blockers: DeliveryReadiness["blockers"] = []
  if (pendingProposal) blockers.push("PROPOSAL_PENDING")
  // The export would refuse the deck, but only after the user has chosen a place for it.
  if (openErrorCount > 0) blockers.push("BLOCKING_ISSUES_PRESENT")
  return {
    state: blockers.length > 0 ? "NOT_READY" : delivered,
    blockers,
    openErrorCount,
    unacceptedWarningCount,
  }
}
