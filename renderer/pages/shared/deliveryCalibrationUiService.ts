import type { CalibrationFocus } from "@vantelo/contracts/calibration"
import type { CalibrationCommand, CalibrationTask } from "@vantelo/contracts/calibrationCommands"
import type { VanteloWorkspaces } from "../../bridge/VanteloBridge.ts"
import { requireData } from "./answers.ts"
import { createPreviewMemory } from "./createPreviewMemory.ts"

/** What the calibration page asks for. A failure rejects with its code as the message. */
export const createDeliveryCalibrationUiService = (workspaces: VanteloWorkspaces) => {
  const withKnownPreviews = createPreviewMemory()
  return {
    load: (projectId: string, focus?: CalibrationFocus) =>
      withKnownPreviews((knownPreviews) =>
        requireData(workspaces.loadCalibration({ projectId, ...(focus && { focus }), knownPreviews })),
      ),
    execute: (command: CalibrationCommand) =>
      withKnownPreviews((knownPreviews) => requireData(workspaces.executeCalibration({ command, knownPreviews }))),
    start: async (task: CalibrationTask) => (await requireData(workspaces.startCalibrationTask({ task }))).task,
    startExport: async (projectId: string, projectRevision: number, calibrationVersionId?: string) => {
      const version = calibrationVersionId === undefined ? {} : { calibrationVersionId }
      return (await requireData(workspaces.startExportPresentation({ projectId, projectRevision, ...version }))).task
    },
    /** Nothing when the application knows no export of the project. */
    loadExportTask: async (projectId: string) => {
      const answer = await workspaces.loadExportTask({ projectId })
      if (!answer.ok && answer.error.code === "EXPORT_TASK_NOT_FOUND") return undefined
      return (await requireData(Promise.resolve(answer))).task
    },
    cancelExport: async (projectId: string) => (await requireData(workspaces.cancelExportTask({ projectId }))).task,
    saveAs: async (projectId: string, exportId: string) => {
      const { delivery } = await requireData(workspaces.saveExportVersionAs({ projectId, exportId }))
      return delivery.status === "SAVED" ? "SAVED" : "CANCELLED"
    },
    open: async (projectId: string, exportId: string) =>
      void (await requireData(workspaces.openExportVersion({ projectId, exportId }))),
    reveal: async (projectId: string, exportId: string) =>
      void (await requireData(workspaces.revealExportVersion({ projectId, exportId }))),
  }
}

export type DeliveryCalibrationUiService = ReturnType<typeof createDeliveryCalibrationUiService>
