import { realpathSync } from "node:fs"
import { exportVersionSchema, type ExportVersion } from "@vantelo/contracts/export"
import { projectSnapshotSchema, type ProjectSnapshot } from "@vantelo/contracts/project"
import type { QualityRun } from "@vantelo/contracts/quality"
import { dualWrite, dualWriteRules } from "../dualWrite.ts"
import { canonicalProjectFolder } from "../../files/paths.ts"
import { DatabaseStore } from "../DatabaseStore.ts"
import { isSameProject, requireProjectId } from "../projectIdentity.ts"
import { hasOwnEvents, parseStateChange, type ProjectStateChange } from "../ProjectStateChange.ts"
import { findLatestRun } from "../quality/qualityTables.ts"
import { requireRelations, type Relations } from "../requireRelations.ts"
import { transaction } from "../transaction.ts"
import {
  findLinkedExport,
  insertCalibrationLink,
  requireCalibrationIds,
  type CalibrationExportSnapshot,
} from "./calibrationLinks.ts"
import {
  flushArtifact,
  moveOrphansAside,
  publishStaged,
  removeStaged,
  requireStaged,
  type ExportArtifact,
} from "./exportFiles.ts"
import { exportFromRow, exportTable, followingVersion } from "./exportVersions.ts"

export interface ExportStateChange extends ProjectStateChange {
  /** The version that the change completes, with its staged files. Without it only the project's state changes. */
  readonly exportVersion?: ExportVersion | undefined
  readonly stagedArtifact?: ExportArtifact | undefined
  /** What the version delivers, if it comes out of a calibration. */
  readonly calibrationSnapshot?: CalibrationExportSnapshot | undefined
}

export interface LatestQuality {
  readonly id: string
  readonly sourceDigest: string
  readonly status: QualityRun["status"]
}

/** Turns staged decks into numbered versions, which are never changed again. */
export class LocalExportPersistence extends DatabaseStore {
  /** The number for the next export, with nothing left in the way of its files. It is taken only by `saveState`. */
  async nextVersion(projectId: string): Promise<number> {
    requireProjectId(projectId)
    // In a transaction, or files that another process is just publishing would look like orphans.
    return transaction(this.database, (onFailure) => {
      const version = followingVersion(this.database, projectId)
      const project = this.database.prepare("SELECT project_path FROM projects WHERE id = ?").get(projectId)
      if (!project) throw new Error("Export Project was not found")
      moveOrphansAside(realpathSync(String(project["project_path"])), version, onFailure)
      return version
    })
  }

  /** The latest check, if the digest of what it checked is known. */
  async loadLatestQuality(projectId: string): Promise<LatestQuality | undefined> {
    const run = findLatestRun(this.database, projectId)
    return run?.sourceDigest ? { id: run.id, sourceDigest: run.sourceDigest, status: run.status } : undefined
  }

  async findSucceededBySourceDigest(projectId: string, sourceDigest: string): Promise<ExportVersion | undefined> {
    if (!/^[0-9a-f]{64}$/.test(sourceDigest)) throw new Error("Export source digest is invalid")
    const row = this.database
      .prepare(
        `SELECT * FROM exports WHERE project_id = ? AND source_digest = ? AND status = 'SUCCEEDED'
         ORDER BY version DESC LIMIT 1`,
      )
      .get(projectId, sourceDigest)
    return row && exportFromRow(row)
  }

  async findSucceededByCalibrationSnapshot(
    projectId: string,
    snapshot: CalibrationExportSnapshot,
  ): Promise<ExportVersion | undefined> {
    requireCalibrationIds(snapshot)
    const row = findLinkedExport(this.database, projectId, snapshot)
    return row && exportFromRow(row)
  }

  async saveState({ exportVersion, stagedArtifact, calibrationSnapshot, ...input }: ExportStateChange): Promise<void> {
    const change = parseStateChange(input)
    const version = exportVersion && exportVersionSchema.parse(exportVersion)
    if (calibrationSnapshot) requireCalibrationIds(calibrationSnapshot)
    requireRelations(relations, { ...change, exportVersion: version })
    if (!version) return dualWrite(this.database, dualWriteRules.export, change)
    const folder = await canonicalProjectFolder(change.project.projectPath)
    const staged = requireStaged(folder, version, stagedArtifact)
    await flushArtifact(folder, staged)
    await dualWrite(this.database, dualWriteRules.export, {
      ...change,
      // The rows come first: they refuse a number that is taken before the files of that version could be replaced.
      beforeSnapshot: () => {
        exportTable.insert(this.database, version)
        if (calibrationSnapshot) insertCalibrationLink(this.database, version, calibrationSnapshot)
      },
      afterSnapshot: (onFailure) => publishStaged(folder, version, staged, onFailure),
    })
  }

  /** Deletes what will not be published. */
  async discardStagedArtifacts(
    projectInput: ProjectSnapshot,
    versionInput: ExportVersion,
    stagedArtifact: ExportArtifact,
  ): Promise<void> {
    const project = projectSnapshotSchema.parse(projectInput)
    const version = exportVersionSchema.parse(versionInput)
    if (version.projectId !== project.id) throw new Error("Export artifact belongs to another project")
    const folder = await canonicalProjectFolder(project.projectPath)
    removeStaged(folder, requireStaged(folder, version, stagedArtifact))
  }
}

const relations: Relations<ExportStateChange> = [
  [
    "Export project identity changed during persistence",
    ({ previousProject, project }) => isSameProject(previousProject, project),
  ],
  ["Export events belong to another Project or Session", (change) => hasOwnEvents(change, 1)],
  [
    "Export Version is not the Project latest export",
    ({ project, exportVersion }) =>
      !exportVersion || (exportVersion.projectId === project.id && exportVersion.id === project.latestExportId),
  ],
]
