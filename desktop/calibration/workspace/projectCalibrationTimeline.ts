import type { CalibrationTimelineEntry } from "@vantelo/contracts/calibration"
import type { StoredProposal } from "../stores/CalibrationProposal.ts"
import type { CalibrationHistory } from "../stores/SqliteCalibrationHistoryPersistence.ts"

interface DeckExport {
  readonly id: string
  /** Missing for one that was made before the deck was calibrated. */
  readonly calibrationVersionId?: string | undefined
  readonly createdAt: string
}

const resolved: ReadonlySet<string> = new Set(["ACCEPTED", "REJECTED", "CANCELLED", "CONFLICTED"])

/** Whoever keeps what is done of a proposal goes on with another one, made as this one ended: nobody has decided yet. */
const isReplaced = ({ status, updatedAt }: StoredProposal, proposals: readonly StoredProposal[]) =>
  status === "REJECTED" && proposals.some(({ createdAt }) => createdAt === updatedAt)

const versionSummaries: Readonly<Record<string, string>> = { RESTORE: "restored", CHECKPOINT: "changed" }

const entry = (
  type: CalibrationTimelineEntry["type"],
  summary: string,
  occurredAt: string,
  { id, calibrationVersionId }: { readonly id: string; readonly calibrationVersionId?: string | undefined },
): CalibrationTimelineEntry => ({
  id,
  type,
  ...(calibrationVersionId !== undefined && { calibrationVersionId }),
  summary: `calibration.timeline.${summary}`,
  occurredAt,
})

/** The newest first. */
export const projectCalibrationTimeline = (
  { versions, proposals, evidence, warningAcceptances, confirmations }: CalibrationHistory,
  exports: readonly DeckExport[],
): CalibrationTimelineEntry[] =>
  [
    ...versions.map(({ id, source, createdAt }) => {
      const summary = `version.${versionSummaries[source] ?? "created"}`
      return entry("VERSION_CREATED", summary, createdAt, { id, calibrationVersionId: id })
    }),
    ...proposals
      .filter((proposal) => resolved.has(proposal.status) && !isReplaced(proposal, proposals))
      .map(({ id, baseVersionId, status, updatedAt }) => {
        const origin = { id, calibrationVersionId: baseVersionId }
        return entry("PROPOSAL_RESOLVED", `proposal.${status.toLowerCase()}`, updatedAt, origin)
      }),
    ...evidence
      .filter(({ category }) => category === "FINAL_QUALITY")
      .map((found) => entry("QUALITY_CHECKED", "quality.checked", found.checkedAt, found)),
    ...warningAcceptances.map((found) => entry("WARNING_ACCEPTED", "warning.accepted", found.acceptedAt, found)),
    ...confirmations.map((found) => entry("DELIVERY_CONFIRMED", "delivery.confirmed", found.confirmedAt, found)),
    ...exports.map((found) => entry("EXPORTED", "exported", found.createdAt, found)),
  ].toSorted((one, other) => Date.parse(other.occurredAt) - Date.parse(one.occurredAt))
