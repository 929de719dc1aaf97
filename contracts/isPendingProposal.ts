import type { CalibrationProposal } from "./calibration.ts"

/** Until its user has decided about a proposal, there is room for no other. */
export const pendingProposals = ["RUNNING", "READY", "PARTIAL", "CONFLICTED"] as const satisfies readonly Status[]

type Status = CalibrationProposal["status"]

export const isPendingProposal = (proposal: Pick<CalibrationProposal, "status"> | undefined): boolean =>
  pendingProposals.some((status) => status === proposal?.status)
