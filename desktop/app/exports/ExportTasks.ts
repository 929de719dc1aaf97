import { randomUUID } from "node:crypto"
import { type VanteloExportTask, vanteloExportTaskSchema } from "@vantelo/contracts/export"
import { isDiskFull } from "../../files/isDiskFull.ts"
import { BeautifyOutputValidationError } from "../../workflows/beautify/BeautifyOutputValidationService.ts"
import type { ReportFailure } from "../channels/answering.ts"
import { DestinationBlocked } from "./DestinationBlocked.ts"
import type { ExportRequest, ProjectExports } from "./ProjectExports.ts"

interface Entry {
  task: VanteloExportTask
  readonly controller: AbortController
}

type Change = Partial<Omit<VanteloExportTask, "taskId" | "projectId">>

/** What a task becomes, whatever it did before. */
const cancelled = {
  status: "CANCELLED",
  phase: "FINISHED",
  canCancel: false,
  delivery: { status: "CANCELLED" },
} as const satisfies Change

const stepsBefore = { VALIDATING: 1, DELIVERING: 2 } as const

const progress = (completedSteps: number) => ({ completedSteps, totalSteps: 3 }) as const

/** What keeps a deck from its place, if its user can do something about it. */
export const deliveryFailureCode = (cause: unknown) => {
  if (cause instanceof DestinationBlocked) return "DESTINATION_BLOCKED"
  return isDiskFull(cause) ? "DISK_FULL" : undefined
}

const failureCode = (cause: unknown) =>
  cause instanceof BeautifyOutputValidationError
    ? "WORDS_LOST"
    : (deliveryFailureCode(cause) ?? "WORKSPACE_COMMAND_FAILED")

/** Exports in the background, one for each project. They live as long as the application, and any window can follow. */
export class ExportTasks {
  readonly #exports: ProjectExports
  readonly #report: ReportFailure
  readonly #entries = new Map<string, Entry>()
  readonly #starts = new Map<string, Promise<VanteloExportTask>>()

  constructor(exports: ProjectExports, report: ReportFailure) {
    this.#exports = exports
    this.#report = report
  }

  find(projectId: string): VanteloExportTask | undefined {
    return this.#entries.get(projectId)?.task
  }

  /**
   * Asks the user for a destination, and begins. Answers the task that there is if one is still running, and whoever
   * starts while the user is being asked gets that same task.
   */
  start(
    request: ExportRequest,
    choose: (defaultName: string) => Promise<string | undefined>,
  ): Promise<VanteloExportTask> {
    const task = this.find(request.projectId)
    if (task?.status === "RUNNING" || task?.status === "CANCELLING") return Promise.resolve(task)
    const under = this.#starts.get(request.projectId)
    if (under) return under
    const start = this.#start(request, choose).finally(() => this.#starts.delete(request.projectId))
    this.#starts.set(request.projectId, start)
    return start
  }

  /** Stops the export of a project if that is still possible. */
  cancel(projectId: string): VanteloExportTask | undefined {
    const entry = this.#entries.get(projectId)
    if (entry?.task.canCancel) {
      this.#change(entry, { status: "CANCELLING", canCancel: false })
      entry.controller.abort(new DOMException("PPTX export cancelled", "AbortError"))
    }
    return entry?.task
  }

  async #start(request: ExportRequest, choose: (defaultName: string) => Promise<string | undefined>) {
    const destinationPath = await choose(await this.#exports.prepareExportPresentation(request))
    const { projectId, projectRevision } = request
    const now = new Date().toISOString()
    const about = { taskId: randomUUID(), projectId, projectRevision, startedAt: now, updatedAt: now }
    const running = { status: "RUNNING", phase: "GENERATING", canCancel: true } as const
    const task = { ...about, progress: progress(0), ...(destinationPath === undefined ? cancelled : running) }
    const entry = { task: vanteloExportTaskSchema.parse(task), controller: new AbortController() }
    this.#entries.set(projectId, entry)
    if (destinationPath !== undefined) void this.#run(entry, { ...request, destinationPath })
    return entry.task
  }

  async #run(entry: Entry, request: ExportRequest & { readonly destinationPath: string }): Promise<void> {
    const { signal } = entry.controller
    const onProgress = (phase: keyof typeof stepsBefore) =>
      this.#change(entry, {
        phase,
        canCancel: entry.task.status === "RUNNING" && phase !== "DELIVERING",
        progress: progress(stepsBefore[phase]),
      })
    const finished = { phase: "FINISHED", canCancel: false } as const
    try {
      await this.#exports.exportPresentation({ ...request, signal, onProgress })
      const delivery = { status: "SAVED", destinationPath: request.destinationPath } as const
      this.#change(entry, { ...finished, status: "SAVED", progress: progress(3), delivery })
    } catch (cause) {
      if (signal.aborted || (cause as Error).name === "AbortError") return this.#change(entry, cancelled)
      this.#report("startExportPresentation", cause)
      this.#change(entry, {
        ...finished,
        status: "FAILED",
        failure: { code: failureCode(cause) },
      })
    }
  }

  #change(entry: Entry, change: Change): void {
    entry.task = vanteloExportTaskSchema.parse({ ...entry.task, ...change, updatedAt: new Date().toISOString() })
  }
}
