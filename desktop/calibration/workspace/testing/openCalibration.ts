import { randomUUID } from "node:crypto"
import { ExportHistoryService } from "../../../lifecycle/export/ExportHistoryService.ts"
import { QualityCenterService } from "../../../lifecycle/quality/QualityCenterService.ts"
import { ProjectWork } from "../../../lifecycle/workflow/ProjectWork.ts"
import { SqliteWorkflowPersistence } from "../../../lifecycle/workflow/SqliteWorkflowPersistence.ts"
import { SqliteExportHistoryPersistence } from "../../../storage/exports/SqliteExportHistoryPersistence.ts"
import type { ProductDatabase } from "../../../storage/ProductDatabase.ts"
import { SqliteQualityCenterPersistence } from "../../../storage/quality/SqliteQualityCenterPersistence.ts"
import { SqliteProjectRepository } from "../../../storage/SqliteProjectRepository.ts"
import {
  type CalibrationDependencies,
  createVanteloCalibrationWorkspace,
} from "../createVanteloCalibrationWorkspace.ts"

/** Calibration as an application opens it, with the user's focus in memory. */
export const openCalibration = (database: ProductDatabase, parts: Partial<CalibrationDependencies> = {}) => {
  const focus = new Map<string, unknown>()
  return createVanteloCalibrationWorkspace({
    database,
    projects: new SqliteProjectRepository(database),
    quality: new QualityCenterService({ persistence: new SqliteQualityCenterPersistence(database), id: randomUUID }),
    exports: new ExportHistoryService(new SqliteExportHistoryPersistence(database)),
    focus: { read: (id) => focus.get(id), write: (id, next) => void focus.set(id, next) },
    workflows: new SqliteWorkflowPersistence(database),
    work: new ProjectWork(),
    workflowOwner: "test",
    ...parts,
  })
}
