/*
 * Opens a project's pending question, checks the answer that comes back, passes it to the
 * confirmation server and saves it together with the project's next state. Open questions and
 * their challenges live in memory, so a question has to be opened in this process before it can be
 * confirmed. A stage1 answer leads on to the writing of the outline, while a final answer stops
 * the project's server. Both sides are tied to statusRevision: once the project has moved on, a
 * question opened earlier is refused as stale.
 */
import { isDeepStrictEqual } from "node:util"
import { type ConfirmationRecord, confirmationRecordSchema } from "@vantelo/contracts/confirmation"
import { type ConfirmUiConfirmPayload, confirmUiConfirmPayloadSchema } from "@vantelo/contracts/confirmUi"
import type { FinalConfirmPayload } from "@vantelo/contracts/confirmUiDesign"
import type { Stage1ConfirmPayload } from "@vantelo/contracts/confirmUiStrategy"
import { type OutlinePage, standardOutlineSchema } from "@vantelo/contracts/outline"
import type { ProjectEvent, ProjectSnapshot } from "@vantelo/contracts/project"
import type { ConfirmStandardStageRequest } from "@vantelo/contracts/standardWorkflow"
import { workEvent } from "../../lifecycle/project/projectEvents.ts"
import type { SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import type { ProjectWork } from "../../lifecycle/workflow/ProjectWork.ts"
import type { DazUrezidRuntimeAdapter } from "../../runtime/DazUrezidRuntimeAdapter.ts"
import type {
  Confirmed,
  LocalStandardConfirmationPersistence,
} from "../../storage/confirmations/LocalStandardConfirmationPersistence.ts"
import type { LocalStandardOutlinePersistence } from "../../storage/outlines/LocalStandardOutlinePersistence.ts"
import { ConfirmationServers, type ConfirmationRuntime } from "./ConfirmationServers.ts"
import { requireBoundTemplate, requireChosenTemplates, withoutDeletedTemplates } from "./chosenTemplates.ts"
import { advanceProject, type Stage, stageOf, stages } from "./confirmationStages.ts"
import type { LocalStandardConfirmationArtifacts } from "./LocalStandardConfirmationArtifacts.ts"
import type { OutlineTurns } from "./OutlineTurns.ts"
import { invalid, StandardConfirmationError } from "./StandardConfirmationError.ts"

export interface StandardConfirmationOptions {
  readonly runtime: ConfirmationRuntime & Pick<DazUrezidRuntimeAdapter, "completeTemplateSelection">
  readonly persistence: LocalStandardConfirmationPersistence
  readonly outline: Pick<LocalStandardOutlinePersistence, "load">
  readonly outlineTurns: Pick<OutlineTurns, "run">
  readonly artifacts: Pick<
    LocalStandardConfirmationArtifacts,
    "ensureStage2TemplateApplication" | "forgetUnrecordedStrategy" | "hasQuestion" | "restoreStage1" | "prepareStage2"
  >
  readonly work: ProjectWork
  /** Makes a text that nobody can guess. */
  readonly challenge: () => string
  readonly id: () => string
  /**
   * Without it, the system clock is used, written as an ISO string.
   */
  readonly now?: () => string
}

/** A question, with the proof that its answer has to bring. */
export interface OpenConfirmation {
  readonly record: ConfirmationRecord
  readonly challenge: string
}

const stale = (message: string) => new StandardConfirmationError("STALE_REVISION", message)

/** Asks a project's user for its strategy, and later for its outline and look. Each question is answered once. */
export class StandardConfirmationService {
  readonly #options: StandardConfirmationOptions
  readonly #servers: ConfirmationServers
  /**
   * Keyed by confirmation record id. #ask drops a project's earlier entries before it adds a new
   * one. The challenge is kept here and is not part of the record that is saved, so after a
   * restart a stored pending record is opened again with a fresh challenge.
   */
  readonly #open = new Map<string, OpenConfirmation>()
  /**
   * Calls to #ask that are still running, keyed by project id and revision, for example `p1:7`.
   * Without it, two simultaneous opens could each save a pending record for the same question.
   */
  readonly #opening = new Map<string, Promise<OpenConfirmation>>()
  #isClosed = false

  constructor(options: StandardConfirmationOptions) {
    this.#options = options
    this.#servers = new ConfirmationServers(options.runtime)
  }

  /** Whoever asks for the same question meanwhile gets the same one. */
  async open(projectId: string): Promise<OpenConfirmation> {
    this.#requireOpen()
    const project = await this.#requireProject(projectId)
    const stage = project.workflowType === "generate-pptx" ? stageOf(project) : undefined
    if (!stage) throw invalid("The project does not wait for a confirmation")
    const { statusRevision } = project
    // The revision has to match too: an entry from before the project moved on is passed over here
    // and removed by the next #ask.
    const known = [...this.#open.values()].find(
      ({ record }) => record.projectId === projectId && record.projectRevision === statusRevision,
    )
    if (known) return known
    const key = `${projectId}:${statusRevision}`
    // There is no await between this lookup and the set below, so two callers cannot both find the
    // key missing and both start #ask.
    const opening = this.#opening.get(key) ?? this.#ask(project, stage)
    this.#opening.set(key, opening)
    // Runs after success and failure alike, so a failed attempt does not block the next open. The
    // identity check keeps a late callback from removing a newer attempt under the same key.
    const forget = () => void (this.#opening.get(key) === opening && this.#opening.delete(key))
    // Giving both handlers means this side chain does not reject by itself. The caller still sees
    // a failure through the promise returned below.
    opening.then(forget, forget)
    return opening
  }

  /** The answer to the strategy is followed by the outline, for which the agent takes its time. */
  async confirm(request: ConfirmStandardStageRequest) {
    const { projectId } = request
    const answer = async () => {
      const confirmed = await this.#record(request)
      if (confirmed.record.stage === "final") {
        // The answer is already saved at this point, so a server that will not stop does not fail
        // the confirmation. It is reported as cleanupRequired instead.
        const cleanupRequired = await this.#servers.stop(projectId).then(
          () => false,
          () => true,
        )
        return { ...confirmed, cleanupRequired }
      }
      // The cast holds because #record refuses a payload whose stage differs from the record's,
      // and the final stage has returned above. The strategy is saved before this starts, so
      // regenerateOutline can begin this step again from the saved answer as long as no outline is
      // stored.
      const project = await this.#options.outlineTurns.run(confirmed.project, request.payload as Stage1ConfirmPayload)
      return { ...confirmed, project, cleanupRequired: false }
    }
    // A strategy answer counts as planning because the outline is written within the same work.
    // StandardWorkspaceService shows the project as preparing while that task is under way.
    const task = request.payload.stage === "final" ? "changing" : "planning"
    return this.#options.work.alone(projectId, task, answer)
  }

  /**
   * Writes the outline again from the stored strategy, without asking the user. The project must
   * be in the final stage, still at the revision that the caller saw, and have no outline page at
   * that revision.
   */
  async regenerateOutline({ projectId, projectRevision }: SeenProject): Promise<{ readonly projectRevision: number }> {
    this.#requireOpen()
    const { work, outline, persistence, outlineTurns } = this.#options
    const write = async () => {
      // Loaded inside the work, so the checks below judge the project as it is when the work
      // starts, not when it was requested.
      const project = await this.#requireProject(projectId)
      if (project.workflowType !== "generate-pptx" || stageOf(project) !== "final") {
        throw invalid("Outline regeneration requires the standard solution confirmation state")
      }
      if (project.statusRevision !== projectRevision) {
        throw stale("Project changed after the outline failure was observed")
      }
      if ((await outline.load(projectId, projectRevision)).length > 0) {
        throw invalid("Outline regeneration requires a project without a published outline")
      }
      const strategy = await persistence.findConfirmed(projectId, "stage1")
      if (!strategy) throw invalid("A confirmed stage1 strategy is required before regenerating the outline")
      // The outline is written from the answer returned here, not from the stored one, which may
      // name templates that are gone.
      const answer = await this.#answerAgain(project, strategy)
      return { projectRevision: (await outlineTurns.run(project, answer)).statusRevision }
    }
    return work.alone(projectId, "planning", write)
  }

  /** Nobody will be asked for this project any more. */
  async release(projectId: string): Promise<void> {
    // A Map may lose entries while it is being iterated, so no copy is needed. Dropping them
    // before the server stops means that an answer arriving meanwhile is refused as an invalid
    // challenge.
    for (const [id, { record }] of this.#open) if (record.projectId === projectId) this.#open.delete(id)
    await this.#servers.stop(projectId)
  }

  async close(): Promise<void> {
    if (this.#isClosed) return
    // The order matters. The flag makes later calls to open fail. Questions already being asked
    // are then awaited, because each one adds itself to #open and uses the servers. Only after
    // that are the maps cleared and the servers stopped. allSettled lets this go on even if one of
    // those questions fails.
    this.#isClosed = true
    await Promise.allSettled(this.#opening.values())
    this.#opening.clear()
    this.#open.clear()
    await this.#servers.stopAll()
  }

  /**
   * Puts the server's files in order, reads its recommendations, then reuses or saves a pending
   * record and pairs it with a new challenge. The restoring has to come before the reading, which
   * depends on those files.
   */
  async #ask(project: ProjectSnapshot, stage: Stage): Promise<OpenConfirmation> {
    const { persistence, challenge } = this.#options
    // The application can have ended between the server's answer and its own.
    if (stage === "stage1") await this.#options.artifacts.forgetUnrecordedStrategy(project)
    await this.#restoreQuestion(project, stage)
    const recommendation = await this.#recommendations(project)
    // Without this check, the recommendations of one stage could be saved as the question of
    // another.
    if (recommendation.stage !== stages[stage].recommendation) {
      const message = `Expected ${stage} recommendations, received ${recommendation.stage}`
      throw new StandardConfirmationError("STAGE_MISMATCH", message)
    }
    const stored = await persistence.findPending(project.id, stage, project.statusRevision)
    // A stored question is reused only if its recommendation equals the current one in every
    // field. Otherwise the record would describe something other than what the server now offers,
    // so a new one is saved.
    const isCurrent = stored && isDeepStrictEqual(stored.recommendation, recommendation)
    const record = isCurrent ? stored : await this.#savePending(project, { stage, recommendation })
    const opened = { record, challenge: requireChallenge(challenge()) }
    // Nobody has answered what was asked before, and nobody can any more.
    for (const [id, earlier] of this.#open) if (earlier.record.projectId === project.id) this.#open.delete(id)
    this.#open.set(record.id, opened)
    return opened
  }

  /** Somebody may have deleted the server's folder. What was asked and answered stands in the project as well. */
  async #restoreQuestion(project: ProjectSnapshot, stage: Stage): Promise<void> {
    const { runtime, persistence, artifacts, outline } = this.#options
    // #record comes through here as well, just before it sends an answer, so a folder lost between
    // opening and confirming is restored then.
    if (await artifacts.hasQuestion(project, stage)) return
    const { id, statusRevision } = project
    if (stage === "stage1") {
      // If nothing was saved for this revision, there is nothing to restore from, and the files
      // are left as they are.
      const asked = await persistence.findPending(id, stage, statusRevision)
      if (asked) await artifacts.restoreStage1(project, asked.recommendation)
      return
    }
    // The final question builds on the answered strategy. So the strategy and its answer go back
    // first, then the template selection is completed, and stage 2 is prepared last, with the
    // number of pages stored at this revision.
    const strategy = await persistence.findConfirmed(id, "stage1")
    if (!strategy) return
    await this.#answerAgain(project, strategy)
    await runtime.completeTemplateSelection(project)
    const { length: pageCount } = await outline.load(id, statusRevision)
    await artifacts.prepareStage2({ project, pageCount })
  }

  /** The server may have lost the answer to the strategy since, or a template that it names is gone. */
  async #answerAgain(project: ProjectSnapshot, strategy: Confirmed<"stage1">): Promise<Stage1ConfirmPayload> {
    // The question is restored before its answer is sent. The answer given back is the one that
    // the server received.
    await this.#options.artifacts.restoreStage1(project, strategy.recommendation)
    const answer = await withoutDeletedTemplates(strategy, strategy.userResult)
    await this.#servers.confirm(project, answer)
    return answer
  }

  async #recommendations(project: ProjectSnapshot) {
    try {
      // The await is needed for the catch to see a rejection. The first error is dropped after one
      // repair and one more read. An error from the repair or from the second read reaches the
      // caller.
      return await this.#servers.recommendations(project)
    } catch {
      await this.#options.artifacts.ensureStage2TemplateApplication({ project })
      return this.#servers.recommendations(project)
    }
  }

  async #savePending(
    project: ProjectSnapshot,
    question: { readonly stage: Stage; readonly recommendation: object },
  ): Promise<ConfirmationRecord> {
    const { id: projectId, statusRevision: projectRevision } = project
    const opened = { id: this.#options.id(), projectId, projectRevision, createdAt: this.#now() }
    // Parsed before it is saved, so a recommendation that breaks the contract throws here and
    // leaves no record behind.
    const record = confirmationRecordSchema.parse({ ...opened, status: "PENDING", ...question })
    await this.#options.persistence.savePending(record, this.#event(project, record, "requested", record.createdAt))
    return record
  }

  async #record(request: ConfirmStandardStageRequest) {
    const { projectId, confirmationId, projectRevision, challenge } = request
    const open = this.#open.get(confirmationId)
    // An unknown id, another project's question and a wrong challenge all give the same error, so
    // the caller cannot tell which it was.
    if (!open || open.record.projectId !== projectId || open.challenge !== challenge) {
      throw new StandardConfirmationError("INVALID_CHALLENGE", "Confirmation challenge is invalid or expired")
    }
    const previousProject = await this.#requireProject(projectId)
    const { record: pending } = open
    // The request and the stored project must both be at the revision of the question. For a
    // question asked at 7, a project now at 8 is refused, and so is a request that says 8.
    if (projectRevision !== pending.projectRevision || previousProject.statusRevision !== pending.projectRevision) {
      throw stale("Project changed after the confirmation view was opened")
    }
    const payload = confirmUiConfirmPayloadSchema.parse(request.payload)
    // Checked before the server hears of the answer, so a refused answer changes nothing there.
    const choices = await this.#choicesOf(previousProject, pending, payload)
    await this.#restoreQuestion(previousProject, pending.stage)
    // The server gets the answer before it is saved. If the save then fails, the entry in #open
    // remains and the same challenge can be sent again. If the application ends in between, #ask
    // has the unrecorded strategy forgotten on the next opening.
    await this.#servers.confirm(previousProject, payload)
    const confirmedAt = this.#now()
    const record = confirmationRecordSchema.parse({
      ...pending,
      status: "CONFIRMED",
      userResult: payload,
      confirmedAt,
    })
    const moved = advanceProject(previousProject, pending.stage, confirmedAt, this.#options.id)
    // Laid over the advanced project, so the values settled by the answer win.
    const project = { ...moved.project, ...choices }
    const events = [...moved.events, this.#event(project, record, "confirmed", confirmedAt)]
    await this.#options.persistence.saveConfirmed({ previousProject, project, confirmation: record, events })
    // Removed only once the save has succeeded. A second confirm with the same id then fails as an
    // invalid challenge.
    this.#open.delete(confirmationId)
    return { project, record }
  }

  /** What the answer settles of the project itself. An answer that doesn't fit to it is refused. */
  async #choicesOf(
    project: ProjectSnapshot,
    pending: ConfirmationRecord,
    payload: ConfirmUiConfirmPayload,
  ): Promise<Partial<ProjectSnapshot>> {
    if (payload.stage !== pending.stage) {
      throw new StandardConfirmationError("STAGE_MISMATCH", "Confirmation payload does not match the active stage")
    }
    if (payload.stage === "final") {
      const outline = await this.#options.outline.load(project.id, project.statusRevision)
      return { pageCount: requireOutline(project, outline, payload) }
    }
    requireBoundTemplate(project, pending, payload)
    await requireChosenTemplates(pending, payload)
    // The default applies when primary_language is undefined: the project then keeps the language
    // it has.
    const { canvas: canvasFormat, primary_language: language = project.language } = payload
    return { canvasFormat, language }
  }

  #event(
    project: ProjectSnapshot,
    { id: confirmationId, projectRevision, stage }: ConfirmationRecord,
    outcome: "requested" | "confirmed",
    createdAt: string,
  ): ProjectEvent {
    // The event's type tells what happened and its status how the question now stands: `requested`
    // gives `confirmation.requested` with `pending`.
    const status = outcome === "requested" ? "pending" : "confirmed"
    const details = { id: this.#options.id(), stage, status, createdAt }
    return workEvent(project, `confirmation.${outcome}`, { confirmationId, projectRevision }, details)
  }

  async #requireProject(projectId: string): Promise<ProjectSnapshot> {
    const project = await this.#options.persistence.loadProject(projectId)
    // A deleted project is reported as not found, just like one that never existed.
    if (project && project.deletedAt === undefined) return project
    throw new StandardConfirmationError("PROJECT_NOT_FOUND", `Project ${projectId} was not found`)
  }

  #requireOpen(): void {
    if (this.#isClosed) throw invalid("Confirmation service is closed")
  }

  #now(): string {
    return this.#options.now?.() ?? new Date().toISOString()
  }
}

const requireChallenge = (challenge: string): string => {
  // Both bounds are included. A text outside them fails the opening, although the pending record
  // may already be saved; the next open can find that record again.
  if (challenge.length >= 32 && challenge.length <= 512) return challenge
  throw new Error("A confirmation challenge must have 32 to 512 characters")
}

const requireOutline = (
  { pageCount }: ProjectSnapshot,
  outline: readonly OutlinePage[],
  { page_count }: FinalConfirmPayload,
): number => {
  // The count arrives as text. Digits with spaces around them are accepted, so " 12 " gives 12.
  // "12.0", "1e1", "-5" and an empty text give NaN, which equals nothing and is therefore refused
  // below.
  const confirmed = /^\d+$/.test(page_count.trim()) ? Number(page_count) : Number.NaN
  const isWhole = standardOutlineSchema.safeParse(outline).success
  // Three counts must agree: the user's, the stored pages' and the project's. With 12 stored pages
  // and a pageCount of 12, "12" passes and "13" is refused.
  if (isWhole && confirmed === outline.length && outline.length === pageCount) return pageCount
  const message = "Final confirmation requires the current eight-to-forty-page outline and an exact page count"
  throw new StandardConfirmationError("INVALID_OUTLINE", message)
}
