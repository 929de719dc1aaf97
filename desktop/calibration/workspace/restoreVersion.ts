import type { CommandOf } from "@vantelo/contracts/calibrationCommands"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { type ProjectFinder, requireActiveProject } from "../../lifecycle/project/requireActiveProject.ts"
import { requireCurrent } from "../stores/CalibrationVersion.ts"
import type { SqliteCalibrationPersistence } from "../stores/SqliteCalibrationPersistence.ts"
import type { LocalSlideEditingPersistence } from "../svg-edit/LocalSlideEditingPersistence.ts"
import type { CalibrationVersionService } from "../stores/CalibrationVersionService.ts"
import type { EditHistories } from "./EditHistories.ts"

export interface RestoreOptions {
  readonly projects: ProjectFinder
  readonly versions: SqliteCalibrationPersistence
  readonly versionService: CalibrationVersionService
  readonly slides: LocalSlideEditingPersistence
  readonly histories: EditHistories
  /** Keeps what another program has made of the pages, before they are replaced. */
  readonly settle: (project: ProjectSnapshot) => Promise<void>
}

/** Gives every page of the deck back as it was in an earlier version. */
export const restoreVersion = async (
  { projects, versions, versionService, slides, histories, settle }: RestoreOptions,
  { projectId, calibrationVersionId, restoreVersionId }: Omit<CommandOf<"RESTORE_VERSION">, "type">,
  intent?: string,
): Promise<void> => {
  const project = await requireActiveProject(projects, projectId)
  const { projectPath } = project
  await requireCurrent(versions, projectId, calibrationVersionId)
  await settle(project)
  const deck = (await slides.loadIndex(projectId))?.slides ?? []
  if (deck.length === 0) throw new Error("Calibration restore page roster is unavailable")
  const pages = deck.map(({ slide }) => ({ slideId: slide.id, sourcePath: slide.svgSourcePath }))
  const deckRestore = { projectId, projectPath, targetVersionId: restoreVersionId, pages }
  await versionService.restoreVersion({ ...deckRestore, ...(intent && { intent }) })
  // A step back or forth would lead to the deck as it was before.
  for (const { slideId } of pages) histories.forget(projectId, slideId)
}
