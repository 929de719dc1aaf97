import type { CalibrationFocus, DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import type { CalibrationCommand, CalibrationTask } from "@vantelo/contracts/calibrationCommands"
import type { VanteloExportTask } from "@vantelo/contracts/export"
import type { WorkflowSnapshot } from "@vantelo/contracts/workflowRun"
import type { VanteloWorkspaces } from "../../bridge/VanteloBridge.ts"
import { requireData } from "./answers.ts"
import { createPreviewMemory } from "./createPreviewMemory.ts"

/** What the calibration page asks for. A failure rejects with its code as the message. */
export interface DeliveryCalibrationUiService {
  readonly load: (projectId: string, focus?: CalibrationFocus) => Promise<DeliveryCalibrationWorkspace>
  readonly execute: (command: CalibrationCommand) => Promise<DeliveryCalibrationWorkspace>
  readonly start: (task: CalibrationTask) => Promise<WorkflowSnapshot>
  readonly startExport: (
    projectId: string,
    projectRevision: number,
    calibrationVersionId?: string,
  ) => Promise<VanteloExportTask>
  /** Nothing when the application knows no export of the project. */
  readonly loadExportTask: (projectId: string) => Promise<VanteloExportTask | undefined>
  readonly cancelExport: (projectId: string) => Promise<VanteloExportTask>
  readonly saveAs: (projectId: string, exportId: string) => Promise<"SAVED" | "CANCELLED">
  readonly open: (projectId: string, exportId: string) => Promise<void>
  readonly reveal: (projectId: string, exportId: string) => Promise<void>
}

export const createDeliveryCalibrationUiService = (workspaces: VanteloWorkspaces): DeliveryCalibrationUiService => {
  const withKnownPreviews = createPreviewMemory()
  return {
    load: (projectId, focus) =>
      withKnownPreviews((knownPreviews) =>
        requireData(workspaces.loadCalibration({ projectId, ...(focus && { focus }), knownPreviews })),
      ),
    execute: (command) =>
      withKnownPreviews((knownPreviews) => requireData(workspaces.executeCalibration({ command, knownPreviews }))),
    start: async (task) => (await requireData(workspaces.startCalibrationTask({ task }))).task,
    startExport: async (projectId, projectRevision, calibrationVersionId) => {
      const version = calibrationVersionId === undefined ? {} : { calibrationVersionId }
      return (await requireData(workspaces.startExportPresentation({ projectId, projectRevision, ...version }))).task
    },
    loadExportTask: async (projectId) => {
      const answer = await workspaces.loadExportTask({ projectId })
      if (!answer.ok && answer.error.code === "EXPORT_TASK_NOT_FOUND") return undefined
      return (await requireData(Promise.resolve(answer))).task
    },
    cancelExport: async (projectId) => (await requireData(workspaces.cancelExportTask({ projectId }))).task,
    saveAs: async (projectId, exportId) => {
      const { delivery } = await requireData(workspaces.saveExportVersionAs({ projectId, exportId }))
      return delivery.status === "SAVED" ? "SAVED" : "CANCELLED"
    },
    open: async (projectId, exportId) =>
      void (await requireData(workspaces.openExportVersion({ projectId, exportId }))),
    reveal: async (projectId, exportId) =>
      void (await requireData(workspaces.revealExportVersion({ projectId, exportId }))),
  }
}
