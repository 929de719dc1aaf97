import type { CalibrationFocus, DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import type { CalibrationCommand, CalibrationTask } from "@vantelo/contracts/calibrationCommands"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { SlidePicture } from "@vantelo/contracts/slidePictures"
import type { WorkflowRunRecord, WorkflowSnapshot, WorkflowStepRecord } from "@vantelo/contracts/workflowRun"
import type { WorkflowExecutionResult } from "../../lifecycle/workflow/WorkflowExecution.ts"
import type { ProposalRuns } from "../proposals/ProposalRuns.ts"
import type { ProjectWork } from "../../lifecycle/workflow/ProjectWork.ts"
import { inTurn } from "../../lifecycle/project/inTurn.ts"
import type { CalibrationExportSnapshot } from "../../storage/exports/calibrationLinks.ts"
import type { DeliveryCalibrationService } from "./DeliveryCalibrationService.ts"

/**
 * Calibration as the page and the export see it. Everything that concerns a project happens one after the other: reading a
 * deck also tidies it, and must not meet an edit half way. Only pictures are drawn beside all that.
 */
export class VanteloCalibrationWorkspaceService {
  readonly #model: DeliveryCalibrationService
  readonly #work: ProjectWork
  readonly #runs: ProposalRuns | undefined
  /** Of a deck that may still be in the making. */
  readonly loadSlidePictures: (projectId: string) => Promise<readonly SlidePicture[]>

  constructor(
    model: DeliveryCalibrationService,
    loadSlidePictures: (projectId: string) => Promise<readonly SlidePicture[]>,
    work: ProjectWork,
    runs?: ProposalRuns,
  ) {
    this.#model = model
    this.loadSlidePictures = loadSlidePictures
    this.#work = work
    this.#runs = runs
  }

  /** How the workflow worker takes up the agent's work on a proposal again. */
  async resumeCalibrationWorkflow(
    run: WorkflowRunRecord,
    { stepKey }: Pick<WorkflowStepRecord, "stepKey">,
    project: ProjectSnapshot,
  ): Promise<WorkflowExecutionResult> {
    if (!this.#runs) throw new Error("Calibration Workflow cannot resume without its Session")
    return this.#runs.resumeStep({ run }, stepKey, project)
  }

  async loadCalibration(projectId: string, focus?: CalibrationFocus): Promise<DeliveryCalibrationWorkspace> {
    // Before its turn: edits don't wait for the engine.
    await this.#model.prepareLoad(projectId)
    const answer = await inTurn(projectId, () => this.#model.load(projectId, focus))
    return answer()
  }

  async executeCalibration(command: CalibrationCommand): Promise<DeliveryCalibrationWorkspace> {
    const answer = await inTurn(command.projectId, () => this.#model.execute(command))
    return answer()
  }

  startCalibrationTask(task: CalibrationTask): Promise<WorkflowSnapshot> {
    const start = () => this.#model.start(task)
    return inTurn(task.projectId, () => this.#work.during(task.projectId, "checking", start))
  }

  prepareCalibrationExport(projectId: string, calibrationVersionId: string): Promise<CalibrationExportSnapshot> {
    return inTurn(projectId, () => this.#model.prepareExport(projectId, calibrationVersionId))
  }
}
