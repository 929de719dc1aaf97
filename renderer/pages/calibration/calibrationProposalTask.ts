import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import type { CalibrationTask } from "@vantelo/contracts/calibrationCommands"

export type ProposalScope = "PAGE" | "DECK"

/** What the agent is asked for: what stands in the field, or the rest of a proposal that didn't work out. */
export const calibrationProposalTask = (
  { project, calibrationVersion, proposal, focus: { pageId } }: DeliveryCalibrationWorkspace,
  typed: string,
  chosen: ProposalScope,
  elementId: string | undefined,
): CalibrationTask | undefined => {
  const retried = proposal && ["PARTIAL", "CONFLICTED"].includes(proposal.status) ? proposal : undefined
  const instruction = retried?.instruction ?? typed.trim()
  const isDeck = retried ? ["SELECTED_PAGES", "DECK"].includes(retried.scope.kind) : chosen === "DECK"
  const base = { projectId: project.id, calibrationVersionId: calibrationVersion.id, instruction }
  if (instruction === "") return undefined
  if (isDeck) {
    const scope = retried?.scope.kind === "SELECTED_PAGES" ? retried.scope : { kind: "DECK" as const }
    return { type: "REQUEST_DECK_CALIBRATION", ...base, scope }
  }
  if (pageId === undefined) return undefined
  const scope =
    elementId === undefined ? { kind: "PAGE" as const, pageId } : { kind: "ELEMENT" as const, pageId, elementId }
  return { type: "REQUEST_LOCAL_CALIBRATION", ...base, scope }
}
