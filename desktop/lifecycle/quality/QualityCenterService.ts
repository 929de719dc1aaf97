import {
  ignoreQualityWarningRequestSchema,
  isQualityRunCurrent,
  qualityCenterSnapshotSchema,
  type IgnoreQualityWarningRequest,
  type QualityCenterSnapshot,
} from "@vantelo/contracts/quality"
import type { SqliteQualityCenterPersistence } from "../../storage/quality/SqliteQualityCenterPersistence.ts"

export interface QualityCenterOptions {
  readonly persistence: Pick<SqliteQualityCenterPersistence, "load" | "ignoreWarning">
  readonly id: () => string
  readonly now?: () => string
}

/** A project's latest check, as its user works through it. */
export class QualityCenterService {
  readonly #options: QualityCenterOptions

  constructor(options: QualityCenterOptions) {
    this.#options = options
  }

  async load(projectId: string): Promise<QualityCenterSnapshot> {
    if (projectId.trim() === "") throw new Error("Project ID is required")
    const state = await this.#options.persistence.load(projectId)
    if (!state) throw new Error("Quality Center Project was not found")
    const { project, run, issues } = state
    return qualityCenterSnapshotSchema.parse({
      projectId: project.id,
      projectRevision: project.statusRevision,
      projectStatus: project.status,
      ...(run && { run }),
      issues,
      isCurrent: run ? isQualityRunCurrent(run, project.statusRevision, project.status) : false,
    })
  }

  async ignoreWarning(input: IgnoreQualityWarningRequest): Promise<QualityCenterSnapshot> {
    const request = ignoreQualityWarningRequestSchema.parse(input)
    const { persistence, id, now = () => new Date().toISOString() } = this.#options
    await persistence.ignoreWarning({ ...request, eventId: id(), at: now() })
    return this.load(request.projectId)
  }
}
