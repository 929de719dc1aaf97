import type { CalibrationFocus, DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import type { CalibrationCommand, CalibrationTask } from "@vantelo/contracts/calibrationCommands"
import type { WorkflowSnapshot } from "@vantelo/contracts/workflowRun"
import { inTurn } from "../../lifecycle/project/inTurn.ts"
import type { CalibrationExportSnapshot } from "../../storage/exports/calibrationLinks.ts"
import type { DeliveryCalibrationService } from "./DeliveryCalibrationService.ts"

/**
 * Calibration as the page and the export see it. Everything that concerns a project happens one after the other: reading a
 * deck also tidies it, and must not meet an edit half way.
 */
export class VanteloCalibrationWorkspaceService {
  readonly #model: DeliveryCalibrationService

  constructor(model: DeliveryCalibrationService) {
    this.#model = model
  }

  loadCalibration(projectId: string, focus?: CalibrationFocus): Promise<DeliveryCalibrationWorkspace> {
    return inTurn(projectId, () => this.#model.load(projectId, focus))
  }

  executeCalibration(command: CalibrationCommand): Promise<DeliveryCalibrationWorkspace> {
    return inTurn(command.projectId, () => this.#model.execute(command))
  }

  startCalibrationTask(task: CalibrationTask): Promise<WorkflowSnapshot> {
    return inTurn(task.projectId, () => this.#model.start(task))
  }

  prepareCalibrationExport(projectId: string, calibrationVersionId: string): Promise<CalibrationExportSnapshot> {
    return inTurn(projectId, () => this.#model.prepareExport(projectId, calibrationVersionId))
  }
}
