/*
 * Reads a project, its stored exports and the calibration snapshots linked to them, and writes
 * nothing. The two listings check the project id before they query, turn the rows into typed
 * records and give an empty list when nothing matches.
 */
import type { ExportVersion } from "@vantelo/contracts/export"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { DatabaseStore } from "../DatabaseStore.ts"
import { requireProjectId } from "../projectIdentity.ts"
import { findProject } from "../SqliteProjectRepository.ts"
import type { CalibrationLink } from "./calibrationLinks.ts"
import { exportFromRow } from "./exportVersions.ts"

/** The versions of each project, and what they deliver. */
export class SqliteExportHistoryPersistence extends DatabaseStore {
  async findProject(projectId: string): Promise<ProjectSnapshot | undefined> {
    return findProject(this.database, projectId)
  }

  /** The highest version first. */
  async listVersions(projectId: string): Promise<ExportVersion[]> {
    requireProjectId(projectId)
    const rows = this.database.prepare("SELECT * FROM exports WHERE project_id = ? ORDER BY version DESC")
    return rows.all(projectId).map(exportFromRow)
  }

  /**
   * A link row does not hold the quality run, so its id comes from the evidence that the link
   * names. A link without its evidence row would be missing from the result. Links marked as
   * legacy are left out, and the order is not fixed.
   */
  async listSnapshotLinks(projectId: string): Promise<CalibrationLink[]> {
    requireProjectId(projectId)
    const links = this.database
      .prepare(
        `SELECT link.*, evidence.quality_run_id FROM export_calibration_links link
         JOIN exports ON exports.id = link.export_id
         JOIN check_evidence evidence ON evidence.id = link.evidence_id
         WHERE exports.project_id = ? AND link.legacy_snapshot = 0`,
      )
      .all(projectId)
    return links.map((link) => ({
      exportId: String(link["export_id"]),
      calibrationVersionId: String(link["calibration_version_id"]),
      evidenceId: String(link["evidence_id"]),
      qualityRunId: String(link["quality_run_id"]),
      confirmationId: String(link["confirmation_id"]),
    }))
  }
}
