import {
  exportHistorySnapshotSchema,
  exportVersionSchema,
  type ExportHistorySnapshot,
  type ExportVersion,
  type ExportVersionSummary,
} from "@vantelo/contracts/export"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { CalibrationLink } from "../../storage/exports/calibrationLinks.ts"
import type { SqliteExportHistoryPersistence } from "../../storage/exports/SqliteExportHistoryPersistence.ts"

type HistoryStore = Pick<SqliteExportHistoryPersistence, "findProject" | "listVersions" | "listSnapshotLinks">

/** The decks that were made of a project, the newest first. */
export class ExportHistoryService {
  readonly #store: HistoryStore

  constructor(store: HistoryStore) {
    this.#store = store
  }

  async load(projectId: string): Promise<ExportHistorySnapshot> {
    if (projectId.trim() === "") throw new Error("Project ID is required")
    const project = await this.#requireProject(projectId)
    const [versions, links] = await Promise.all([this.#versions(projectId), this.#store.listSnapshotLinks(projectId)])
    const linkOf = new Map(links.map((link) => [link.exportId, link]))
    if (linkOf.size !== links.length || links.some(({ exportId }) => !versions.some(({ id }) => id === exportId))) {
      throw new Error("Export Snapshot links are inconsistent")
    }
    const { latestExportId } = project
    return exportHistorySnapshotSchema.parse({
      projectId,
      ...(latestExportId && { latestExportId }),
      versions: versions.map((version) => summaryOf(version, latestExportId, linkOf.get(version.id))),
    })
  }

  async getVersion(
    projectId: string,
    exportId: string,
  ): Promise<{ readonly project: ProjectSnapshot; readonly version: ExportVersion }> {
    if (projectId.trim() === "" || exportId.trim() === "") throw new Error("Project ID and Export ID are required")
    const project = await this.#requireProject(projectId)
    const version = (await this.#versions(projectId)).find(({ id }) => id === exportId)
    if (!version) throw new Error("Export Version was not found")
    return { project, version }
  }

  async #requireProject(projectId: string): Promise<ProjectSnapshot> {
    const project = await this.#store.findProject(projectId)
    if (!project) throw new Error("Export history Project was not found")
    if (project.id !== projectId) throw new Error("Export history belongs to another Project")
    return project
  }

  async #versions(projectId: string): Promise<readonly ExportVersion[]> {
    const stored = await this.#store.listVersions(projectId)
    const versions = stored.map((version) => exportVersionSchema.parse(version))
    if (versions.some((version) => version.projectId !== projectId)) {
      throw new Error("Export Version belongs to another Project")
    }
    if (new Set(versions.map(({ id }) => id)).size !== versions.length) {
      throw new Error("Export history contains duplicate records")
    }
    return versions.toSorted((one, other) => other.version - one.version)
  }
}

const summaryOf = (
  { id, version, pageCount, fileSize, warnings, sourceDigest, dazUrezidVersion, createdAt }: ExportVersion,
  latestExportId: string | undefined,
  link: CalibrationLink | undefined,
): ExportVersionSummary => {
  const { exportId: _, ...ids } = link ?? { exportId: "" }
  return {
    ...{ id, version, pageCount, fileSize, sourceDigest, dazUrezidVersion, createdAt, ...ids },
    qualityStatus: warnings.length > 0 ? "PASSED_WITH_WARNINGS" : "PASSED",
    warningCount: warnings.length,
    isLatest: id === latestExportId,
    legacySnapshot: link === undefined,
  }
}
