import { exportChannels } from "@vantelo/contracts/export"
import { nativeFillChannels } from "@vantelo/contracts/nativeFill"
import type { HostWindow } from "../../host/Host.ts"
import {
  type Answers,
  answering,
  type FailureCode,
  projectFailureCode,
  type ReportFailure,
} from "../channels/answering.ts"
import { deliveryFailureCode, ExportTasks } from "./ExportTasks.ts"
import type { ProjectExports } from "./ProjectExports.ts"

const channels = { ...exportChannels, nativeFillSaveAs: nativeFillChannels.nativeFillSaveAs }

class ExportTaskNotFound extends Error {}

const codeOf: FailureCode = (cause) =>
  cause instanceof ExportTaskNotFound
    ? "EXPORT_TASK_NOT_FOUND"
    : (deliveryFailureCode(cause) ?? projectFailureCode(cause))

const found = <Task>(task: Task | undefined): { readonly task: Task } => {
  if (!task) throw new ExportTaskNotFound()
  return { task }
}

/** `choose` asks the user where a copy shall go, and answers nothing when the user doesn't want one. */
export const createVanteloExportIpcHandlers = (
  exports: ProjectExports,
  choose: (window: HostWindow, defaultFileName: string) => Promise<string | undefined>,
  report: ReportFailure,
): Answers<typeof channels> => {
  const tasks = new ExportTasks(exports, report)
  const answer = answering(report, codeOf)

  /** Asks for a destination, and copies there. */
  const save = async (window: HostWindow, fileName: string, copy: (destination: string) => Promise<unknown>) => {
    const destinationPath = await choose(window, fileName)
    if (destinationPath === undefined) return { status: "CANCELLED" } as const
    await copy(destinationPath)
    return { status: "SAVED", destinationPath } as const
  }

  return {
    exportPresentation: answer(channels.exportPresentation, "exportPresentation", async (request, window) => {
      const delivery = await save(window, await exports.prepareExportPresentation(request), (destinationPath) =>
        exports.exportPresentation({ ...request, destinationPath }),
      )
      return { export: await exports.loadExportHistory(request.projectId), delivery }
    }),
    exportStart: answer(channels.exportStart, "startExportPresentation", async (request, window) => ({
      task: await tasks.start(request, (fileName) => choose(window, fileName)),
    })),
    exportTask: answer(channels.exportTask, "loadExportTask", ({ projectId }) => found(tasks.find(projectId))),
    exportCancel: answer(channels.exportCancel, "cancelExportTask", ({ projectId }) => found(tasks.cancel(projectId))),
    exportSaveAs: answer(channels.exportSaveAs, "saveExportVersionAs", async ({ projectId, exportId }, window) => ({
      delivery: await save(window, await exports.prepareExportVersion(projectId, exportId), (destination) =>
        exports.saveExportVersionAs(projectId, exportId, destination),
      ),
    })),
    exportOpen: answer(channels.exportOpen, "openExportVersion", async ({ projectId, exportId }) => {
      await exports.openExportVersion(projectId, exportId)
      return { delivery: { status: "OPENED" as const } }
    }),
    exportReveal: answer(channels.exportReveal, "revealExportVersion", async ({ projectId, exportId }) => {
      await exports.revealExportVersion(projectId, exportId)
      return { delivery: { status: "REVEALED" as const } }
    }),
    nativeFillSaveAs: answer(channels.nativeFillSaveAs, "saveNativeFillAs", async ({ projectId }, window) => ({
      delivery: await save(window, await exports.prepareNativeFillDelivery(projectId), (destination) =>
        exports.saveNativeFillAs(projectId, destination),
      ),
    })),
  }
}
