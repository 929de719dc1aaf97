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
import type {
  CalibrationSource,
  CalibrationSourcePage,
  CalibrationSourcePort,
  CalibrationTaskPort,
} from "./CalibrationSource.ts"
import { calibrationView } from "./calibrationView.ts"
import { editedPages } from "./seenPages.ts"
import { withPictures } from "./withPictures.ts"

/** What the page is told, as soon as its pictures are drawn. */
type Answer = () => Promise<DeliveryCalibrationWorkspace>

/** What an answer waits for. */
interface Patience {
  readonly pictures: boolean
  readonly check: boolean
}

/** What the calibration page shows, does and may deliver. It stores nothing itself. */
export class DeliveryCalibrationService {
  readonly #source: CalibrationSourcePort
  readonly #tasks: CalibrationTaskPort | undefined
  #opened: string | undefined

  constructor(source: CalibrationSourcePort, tasks?: CalibrationTaskPort) {
    this.#source = source
    this.#tasks = tasks
  }

  /** The first answer about a deck comes at once. What takes longer is there for whoever asks again. */
  async load(projectId: string, focus?: CalibrationFocus): Promise<Answer> {
    const isFirst = this.#opened !== projectId
    this.#opened = projectId
    return answerOf(await this.#read(projectId), focus, { pictures: !isFirst, check: !isFirst })
  }

  /** Whoever asks again about a deck also wants to know whether the agent can help, however long its engine takes to start. */
  async prepareLoad(projectId: string): Promise<void> {
    if (this.#opened === projectId) await this.#source.askEngine(projectId)
  }

  async execute(input: CalibrationCommand): Promise<Answer> {
    const command = calibrationCommandSchema.parse(input)
    const { projectId } = command
    if (command.type === "SET_FOCUS") {
      const focus = calibrationFocusSchema.parse(command.focus)
      await this.#source.saveFocus(projectId, focus)
      return answerOf(await this.#read(projectId), focus, { pictures: false, check: false })
    }
    await (this.#source.commands[command.type] as (command: CalibrationCommand) => Promise<void>)(command)
    const focus = "pageId" in command ? ({ panel: "PAGE", pageId: command.pageId } as const) : undefined
    return answerOf(await this.#read(projectId), focus, { pictures: true, check: false })
  }

  async start(input: CalibrationTask): Promise<WorkflowSnapshot> {
    const task = calibrationTaskSchema.parse(input)
    if (!this.#tasks) throw new Error(`Calibration task is not available yet: ${task.type}`)
    return this.#tasks.start(task)
  }

  /** Proves that the version may go out: checked without errors, confirmed, and with no edit beside it. */
  async prepareExport(projectId: string, calibrationVersionId: string): Promise<CalibrationExportSnapshot> {
    const { calibrationVersion, draft, readiness, evidence, confirmation } = calibrationView(
      await this.#read(projectId),
    )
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

  async #read(projectId: string): Promise<CalibrationSource> {
    if (projectId.trim() === "") throw new Error("Calibration Project ID is required")
    const source = await this.#source.load(projectId)
    if (!source) throw new Error("Calibration Project was not found")
    requireRelations(consistency, source)
    return source
  }
}

const answerOf =
  (source: CalibrationSource, focus: CalibrationFocus | undefined, { pictures, check }: Patience): Answer =>
  async () => {
    const edited = editedPages(source)
    const look = (page: CalibrationSourcePage) => page.overlaps({ isEdited: edited.includes(page), isPatient: check })
    const overlaps = await Promise.all(source.pages.map(look))
    const view = calibrationView(source, { focus, overlapping: source.pages.filter((_, index) => overlaps[index]) })
    return deliveryCalibrationWorkspaceSchema.parse(await withPictures(view, source, pictures))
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
