import {
  type CalibrationFocus,
  calibrationFocusSchema,
  type DeliveryCalibrationWorkspace,
  deliveryCalibrationWorkspaceSchema,
} from "@vantelo/contracts/calibration"
import {
  type CalibrationCommand,
  calibrationCommandSchema,
  type CalibrationTask,
  calibrationTaskSchema,
} from "@vantelo/contracts/calibrationCommands"
import type { WorkflowSnapshot } from "@vantelo/contracts/workflowRun"
import type { CalibrationExportSnapshot } from "../../storage/exports/calibrationLinks.ts"
import { requireRelations, type Relations } from "../../storage/requireRelations.ts"
import type { CalibrationSource, CalibrationSourcePort, CalibrationTaskPort } from "./CalibrationSource.ts"
import { calibrationView } from "./calibrationView.ts"

/** What the calibration page shows, does and may deliver. It stores nothing itself. */
export class DeliveryCalibrationService {
  readonly #source: CalibrationSourcePort
  readonly #tasks: CalibrationTaskPort | undefined

  constructor(source: CalibrationSourcePort, tasks?: CalibrationTaskPort) {
    this.#source = source
    this.#tasks = tasks
  }

  async load(projectId: string, requestedFocus?: CalibrationFocus): Promise<DeliveryCalibrationWorkspace> {
    if (projectId.trim() === "") throw new Error("Calibration Project ID is required")
    const source = await this.#source.load(projectId)
    if (!source) throw new Error("Calibration Project was not found")
    requireRelations(consistency, source)
    const view = calibrationView(source, requestedFocus)
    const focused = source.pages.find(({ id }) => id === view.focus.pageId)
    const previewUrl = await focused?.enlarge?.()
    const pages = view.pages.map((page) => (previewUrl && page.id === focused?.id ? { ...page, previewUrl } : page))
    return deliveryCalibrationWorkspaceSchema.parse({ ...view, pages })
  }

  async execute(input: CalibrationCommand): Promise<DeliveryCalibrationWorkspace> {
    const command = calibrationCommandSchema.parse(input)
    if (command.type === "SET_FOCUS") {
      const focus = calibrationFocusSchema.parse(command.focus)
      await this.#source.saveFocus(command.projectId, focus)
      return this.load(command.projectId, focus)
    }
    await (this.#source.commands[command.type] as (command: CalibrationCommand) => Promise<void>)(command)
    return this.load(command.projectId, "pageId" in command ? { panel: "PAGE", pageId: command.pageId } : undefined)
  }

  async start(input: CalibrationTask): Promise<WorkflowSnapshot> {
    const task = calibrationTaskSchema.parse(input)
    if (!this.#tasks) throw new Error(`Calibration task is not available yet: ${task.type}`)
    return this.#tasks.start(task)
  }

  /** Proves that the version may go out: checked without errors, confirmed, and with no edit beside it. */
  async prepareExport(projectId: string, calibrationVersionId: string): Promise<CalibrationExportSnapshot> {
    const { calibrationVersion, draft, readiness, evidence, confirmation } = await this.load(projectId)
    if (calibrationVersion.id !== calibrationVersionId) throw new Error("Calibration Version is stale")
    if (draft.status !== "CLEAN") throw new Error("Calibration Draft must be checkpointed before export")
    if (readiness.state !== "READY") throw new Error("Calibration Version is not ready for export")
    const final = evidence.find(({ category, current }) => category === "FINAL_QUALITY" && current)
    if (!final?.qualityRunId || confirmation?.evidenceId !== final.id) {
      throw new Error("Calibration Export Snapshot is incomplete")
    }
    const { qualityRunId } = final
    return { calibrationVersionId, evidenceId: final.id, qualityRunId, confirmationId: confirmation.id }
  }
}

const consistency: Relations<CalibrationSource> = [
  [
    "Calibration Workspace Project and Version are inconsistent",
    ({ project, version, pages }) => version.projectId === project.id && project.pageCount === pages.length,
  ],
  [
    "Calibration Workspace changed while loading",
    ({ project, quality }) => project.revision === quality.projectRevision,
  ],
  [
    "Calibration Workspace page manifest is inconsistent",
    ({ version: { slides }, pages }) =>
      slides.length === pages.length &&
      pages.every(({ id, pageIndex, contentDigest }, index) => {
        const entry = slides[index]
        const isInPlace = pageIndex === index + 1 && entry?.pageIndex === pageIndex
        return isInPlace && entry.slideId === id && entry.contentDigest === contentDigest
      }),
  ],
]
