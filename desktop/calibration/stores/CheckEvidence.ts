import { createHash } from "node:crypto"
import {
  type CalibrationEvidence,
  calibrationEvidenceSchema,
  type DeliveryConfirmation,
  deliveryConfirmationSchema,
  type WarningAcceptance,
  warningAcceptanceSchema,
} from "@vantelo/contracts/calibration"
import { identifierSchema } from "@vantelo/contracts/conventions"
import { partTable } from "./partTable.ts"

/** What checks found in a version, which of their warnings may stay, and the user's word that it may go out. */

export const evidenceTable = partTable<CalibrationEvidence>("project_id", "check_evidence", calibrationEvidenceSchema, {
  id: "id",
  calibration_version_id: "calibrationVersionId",
  quality_run_id: "qualityRunId",
  scope_json: ["scope", "json"],
  category: "category",
  result: "result",
  error_count: "errorCount",
  warning_count: "warningCount",
  current: ["current", "flag"],
  checked_at: "checkedAt",
})

export const acceptanceTable = partTable<WarningAcceptance>(
  "project_id",
  "warning_acceptances",
  warningAcceptanceSchema,
  {
    id: "id",
    calibration_version_id: "calibrationVersionId",
    evidence_id: "evidenceId",
    issue_id: "issueId",
    rule_id: "ruleId",
    slide_id: "pageId",
    reason: "reason",
    note: "note",
    current: ["current", "flag"],
    accepted_at: "acceptedAt",
  },
)

export const confirmationTable = partTable<DeliveryConfirmation>(
  "project_id",
  "delivery_confirmations",
  deliveryConfirmationSchema,
  {
    id: "id",
    calibration_version_id: "calibrationVersionId",
    evidence_id: "evidenceId",
    current: ["current", "flag"],
    confirmed_at: "confirmedAt",
  },
)

/** The rule that a quality issue broke. Checkers may say more than fits into the id of a rule. */
export const ruleIdOf = ({ scope = "daz-urezid" }: { readonly scope?: string | undefined }): string =>
  identifierSchema.parse(scope.slice(0, 160))

/** The id of an acceptance that goes on in a later check: the same for the same three, and formed like a UUID. */
export const carriedId = (acceptanceId: string, evidenceId: string, issueId: string): string => {
  const digest = createHash("sha256").update(`${acceptanceId}:${evidenceId}:${issueId}`).digest("hex")
  const part = (start: number, end: number) => digest.slice(start, end)
  return [part(0, 8), part(8, 12), `4${part(13, 16)}`, `8${part(17, 20)}`, part(20, 32)].join("-")
}
