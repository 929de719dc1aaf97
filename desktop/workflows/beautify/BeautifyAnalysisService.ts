import { randomUUID } from "node:crypto"
import type { ProjectSnapshot, ProjectStatus } from "@vantelo/contracts/project"
import type { ProjectSourceRecord } from "@vantelo/contracts/projectSource"
import { type Move, moveProject } from "../../lifecycle/project/moveProject.ts"
import { requireSeenProject, type SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import type { ProjectWork } from "../../lifecycle/workflow/ProjectWork.ts"
import type { LocalBeautifyArtifactStore } from "../../storage/documents/LocalBeautifyArtifactStore.ts"
import type { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import type { LocalStandardSourcePersistence } from "../../storage/sources/LocalStandardSourcePersistence.ts"
import { awaitsDeck } from "./awaitsDeck.ts"
import type { DazUrezidBeautifyAdapter } from "./DazUrezidBeautifyAdapter.ts"
import { requireRedrawable } from "./requireRedrawable.ts"

export interface AnalysisServiceOptions {
  readonly projects: Pick<LocalProjectRecoveryPersistence, "load" | "saveState">
  readonly sources: Pick<LocalStandardSourcePersistence, "list">
  readonly artifacts: Pick<LocalBeautifyArtifactStore, "saveLock">
  readonly dazUrezid: Pick<DazUrezidBeautifyAdapter, "analyzeBeautifySource">
  readonly work: ProjectWork
  readonly now?: () => string
}

/** Writes down what a deck says, before its slides are drawn anew. */
export class BeautifyAnalysisService {
  readonly #options: AnalysisServiceOptions
  readonly #now: () => string

  constructor(options: AnalysisServiceOptions) {
    this.#options = options
    this.#now = options.now ?? (() => new Date().toISOString())
  }

  /** Answers the project once it waits for its user to confirm the plan. */
  start(seen: SeenProject): Promise<ProjectSnapshot> {
    return this.#options.work.alone(seen.projectId, "planning", (stopped) => this.#analyze(seen, stopped))
  }

  /** An analysis that has ended with its process is one that has failed. */
  async recoverInterrupted(projects: readonly ProjectSnapshot[]): Promise<void> {
    const isInterrupted = ({ id, workflowType, status }: ProjectSnapshot) =>
      workflowType === "beautify-pptx" && status === "ANALYZING" && !this.#options.work.isUnderWay(id, "planning")
    for (const project of projects.filter(isInterrupted)) {
      await this.#fail(project.id, new Error("The application ended while the deck was read"))
    }
  }

  async #analyze(seen: SeenProject, signal: AbortSignal): Promise<ProjectSnapshot> {
    const { projects, sources, artifacts, dazUrezid } = this.#options
    const previous = requireSeenProject(await projects.load(seen.projectId), seen, {
      workflowType: "beautify-pptx",
      isReady: awaitsDeck,
      complaint: "Beautify Project must be IMPORTING",
    })
    const source = activeSource(await sources.list(previous.id))
    if (!source) throw new Error("Beautify analysis requires a source PPTX")
    const way: readonly ProjectStatus[] = previous.status === "IMPORTING" ? [] : ["IMPORTING"]
    const analyzing = await this.#move(previous, [...way, "ANALYZING"])
    try {
      const task = { project: analyzing, sourceRelativePath: source.projectPath, signal }
      const lock = await dazUrezid.analyzeBeautifySource(task)
      const canvasFormat = requireRedrawable(lock)
      await artifacts.saveLock(analyzing, lock)
      const facts = { pageCount: lock.slideCount, canvasFormat }
      return await this.#move(analyzing, ["WAITING_STRATEGY_CONFIRMATION"], { facts })
    } catch (failure) {
      await this.#fail(analyzing.id, failure)
      throw failure
    }
  }

  async #fail(projectId: string, reason: unknown): Promise<void> {
    const project = await this.#options.projects.load(projectId)
    if (project?.status !== "ANALYZING") return
    const message = (reason instanceof Error && reason.message.trim()) || "Beautify analysis failed"
    const failure = { task: "beautify-analysis", command: "pptx-intake", exitCode: null, message }
    await this.#move(project, ["FAILED"], { failure })
  }

  async #move(
    previousProject: ProjectSnapshot,
    way: readonly ProjectStatus[],
    options: Pick<Move, "facts" | "failure"> = {},
  ): Promise<ProjectSnapshot> {
    const { project, ...moved } = moveProject(previousProject, way, { at: this.#now(), id: randomUUID, ...options })
    const events = moved.events.map((event) => (options.failure ? { ...event, status: "failed" } : event))
    await this.#options.projects.saveState({ previousProject, project, events })
    return project
  }
}

/** The last deck that the user has picked. */
export const activeSource = (sources: readonly ProjectSourceRecord[]): ProjectSourceRecord | undefined =>
  sources.find(({ enabled, primary }) => enabled && primary)
