/*
 * Ties an export to the calibration version, evidence, quality run and confirmation behind it.
 * Callers check the form of the ids with `requireCalibrationIds`, then either look up an existing
 * export or insert a link for a new one. The insert relies on two queries: the snapshot must still
 * be current, and no succeeded export may be linked to it yet.
 */
import type { ExportVersion } from "@vantelo/contracts/export"
import type { ProductDatabase, Row } from "../ProductDatabase.ts"

/** The calibrated state of a deck that an export delivers: checked, and confirmed by the user. */
export interface CalibrationExportSnapshot {
  readonly calibrationVersionId: string
  readonly evidenceId: string
  readonly qualityRunId: string
  readonly confirmationId: string
}

export interface CalibrationLink extends CalibrationExportSnapshot {
  readonly exportId: string
}

/**
 * A UUID in either case, with a version digit from 1 to 5 and a variant digit of 8, 9, a or b.
 */
const calibrationId = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

export const requireCalibrationIds = (snapshot: CalibrationExportSnapshot): void => {
  const { calibrationVersionId, evidenceId, qualityRunId, confirmationId } = snapshot
  if (![calibrationVersionId, evidenceId, qualityRunId, confirmationId].every((id) => calibrationId.test(id))) {
    throw new Error("Calibration Export Snapshot identity is invalid")
  }
}

/** The newest export of exactly this snapshot. */
export const findLinkedExport = (
  database: ProductDatabase,
  projectId: string,
  { calibrationVersionId, evidenceId, qualityRunId, confirmationId }: CalibrationExportSnapshot,
): Row | undefined =>
  database
    .prepare(
      `SELECT exports.* FROM exports
       JOIN export_calibration_links link ON link.export_id = exports.id
       JOIN check_evidence evidence ON evidence.id = link.evidence_id
       WHERE exports.project_id = ? AND exports.status = 'SUCCEEDED' AND link.calibration_version_id = ?
         AND link.evidence_id = ? AND evidence.quality_run_id = ? AND link.confirmation_id = ?
       ORDER BY exports.version DESC LIMIT 1`,
    )
    .get(projectId, calibrationVersionId, evidenceId, qualityRunId, confirmationId)

/** Whether nothing has been edited, checked or confirmed since. */
const isCurrent = (
  database: ProductDatabase,
  projectId: string,
  { calibrationVersionId, evidenceId, qualityRunId, confirmationId }: CalibrationExportSnapshot,
) =>
  database
    .prepare(
      `SELECT 1 FROM calibration_versions version
       JOIN check_evidence evidence ON evidence.calibration_version_id = version.id
       JOIN quality_runs run ON run.id = evidence.quality_run_id
       JOIN delivery_confirmations confirmation
         ON confirmation.evidence_id = evidence.id AND confirmation.calibration_version_id = version.id
       WHERE version.project_id = ? AND version.id = ? AND version.is_current = 1
         AND evidence.id = ? AND evidence.current = 1 AND evidence.category = 'FINAL_QUALITY'
         AND run.id = ? AND run.status = 'PASSED'
         AND confirmation.id = ? AND confirmation.current = 1`,
    )
    .get(projectId, calibrationVersionId, evidenceId, qualityRunId, confirmationId) !== undefined

/** Notes which snapshot a new export delivers. Each is delivered once. */
export const insertCalibrationLink = (
  database: ProductDatabase,
  { id, projectId }: ExportVersion,
  snapshot: CalibrationExportSnapshot,
): void => {
  // These checks and the insert belong in one transaction with the row of the export, or another
  // process could change the evidence in between. The new export does not find itself in the
  // second check, because its own link is not written yet.
  if (!isCurrent(database, projectId, snapshot)) throw new Error("Calibration Export Snapshot evidence is stale")
  if (findLinkedExport(database, projectId, snapshot)) {
    throw new Error("Current Calibration Export Snapshot already exists")
  }
  // The quality run is not stored, since the evidence row leads to it. The final 0 marks the link
  // as not legacy, which keeps it in `listSnapshotLinks`.
  database
    .prepare(
      `INSERT INTO export_calibration_links
         (export_id, calibration_version_id, evidence_id, confirmation_id, legacy_snapshot)
       VALUES (?, ?, ?, ?, 0)`,
    )
    .run(id, snapshot.calibrationVersionId, snapshot.evidenceId, snapshot.confirmationId)
}
