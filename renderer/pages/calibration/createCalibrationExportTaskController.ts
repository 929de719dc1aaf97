import { createSignal } from "solid-js"
import type { VanteloExportTask } from "@vantelo/contracts/export"
import type { DeliveryCalibrationUiService } from "../shared/deliveryCalibrationUiService.ts"

export type ExportOutcome = "SAVED" | "CANCELLED"

const isActive = ({ status }: VanteloExportTask) => status === "RUNNING" || status === "CANCELLING"

export const createCalibrationExportTaskController = (
  service: DeliveryCalibrationUiService,
  projectId: string,
  pause = 500,
) => {
  const [task, setTask] = createSignal<VanteloExportTask>()
  const [busy, setBusy] = createSignal(false)
  let current: VanteloExportTask | undefined
  let tracking: Promise<ExportOutcome> | undefined
  let disposed = false

  const show = (next: VanteloExportTask) => {
    current = next
    setTask(() => next)
  }
  const follow = async (): Promise<ExportOutcome> => {
    while (current && isActive(current)) {
      await new Promise((later) => setTimeout(later, pause))
      if (disposed) return "CANCELLED"
      const next = await service.loadExportTask(projectId)
      if (!next) throw new Error("The application knows nothing of this export any more")
      show(next)
    }
    if (current?.status === "SAVED" || current?.status === "CANCELLED") return current.status
    throw new Error(current?.failure?.code ?? "The export failed")
  }
  const track = (begin: Promise<VanteloExportTask | undefined>) => {
    const run = async () => {
      try {
        const first = await begin
        if (first) show(first)
        return await follow()
      } finally {
        tracking = undefined
        setBusy(false)
      }
    }
    setBusy(true)
    return (tracking = run())
  }
  return {
    task,
    busy,
    start: (projectRevision: number, calibrationVersionId: string) =>
      tracking ?? track(service.startExport(projectId, projectRevision, calibrationVersionId)),
    /** Follows an export that was started earlier; answers nothing when none is under way. */
    async resume() {
      if (tracking) return tracking
      const left = await service.loadExportTask(projectId)
      if (tracking) return tracking
      return left && isActive(left) ? track(Promise.resolve(left)) : undefined
    },
    async cancel() {
      if (current?.canCancel) show(await service.cancelExport(projectId))
    },
    /** What became of the last export says nothing about the next one. */
    forget() {
      if (tracking) return
      current = undefined
      setTask(undefined)
    },
    dispose: () => void (disposed = true),
  }
}
