/*
 * Puts together what a generate-pptx project shows: its sources, its outline, the stage of its
 * confirmation and what the user may do next. The stage is worked out from the project's status,
 * the outline stored at its revision and whether planning is under way, and it then decides which
 * outline is shown. Planning also affects how sources appear and which actions are offered. The
 * result is parsed against the contract before it is returned.
 */
import type { OutlinePage, StandardOutlineItem } from "@vantelo/contracts/outline"
import type { ProjectSnapshot, ProjectStatus } from "@vantelo/contracts/project"
import type { ProjectSourceRecord, StandardSourceItem } from "@vantelo/contracts/projectSource"
import {
  type StandardWorkflowCapability,
  type StandardWorkflowConfirmation,
  type StandardWorkflowWorkspace,
  standardWorkflowWorkspaceSchema,
} from "@vantelo/contracts/standardWorkflow"
import { requireActiveProject } from "../../lifecycle/project/requireActiveProject.ts"
import type { ProjectWork } from "../../lifecycle/workflow/ProjectWork.ts"
import { DazUrezidRecommendationsPendingError } from "../../runtime/confirmation/DazUrezidRecommendationsPendingError.ts"
import type { LocalStandardOutlinePersistence } from "../../storage/outlines/LocalStandardOutlinePersistence.ts"
import type { LocalStandardSourcePersistence } from "../../storage/sources/LocalStandardSourcePersistence.ts"
import type { SqliteProjectRepository } from "../../storage/SqliteProjectRepository.ts"
import { confirmationView } from "./confirmationView.ts"
import { stageOf } from "./confirmationStages.ts"
import type { StandardConfirmationService } from "./StandardConfirmationService.ts"
import { acceptsDocuments, areAllRead, enabledDocuments } from "./standardProject.ts"
import type { StandardUserTemplateCandidateCatalog } from "./StandardUserTemplateCandidateCatalog.ts"

export interface StandardWorkspaceOptions {
  readonly projects: Pick<SqliteProjectRepository, "findById">
  readonly sources: Pick<LocalStandardSourcePersistence, "list">
  readonly outline: Pick<LocalStandardOutlinePersistence, "load" | "loadLatest">
  readonly work: Pick<ProjectWork, "isUnderWay">
  /** Missing without the presentation runtime. */
  readonly confirmation?: Pick<StandardConfirmationService, "open"> | undefined
  /**
   * When false, a project that still gathers documents is shown as unavailable, and both
   * capabilities are withheld.
   */
  readonly canReadDocuments: boolean
  readonly templates: Pick<StandardUserTemplateCandidateCatalog, "list">
}

/** The states before the first question, in which documents are gathered and read. */
const gathering: ReadonlySet<ProjectStatus> = new Set(["CREATED", "IMPORTING", "ANALYZING"])

/** A generation that failed in one of these is tried again on its own page. */
const generating: ReadonlySet<ProjectStatus> = new Set([
  "PREPARING_RESOURCES",
  "GENERATING",
  "QUALITY_CHECKING",
  "READY_FOR_REVIEW",
  "EXPORTING",
])

/** All that the page of a standard project shows. Looking at a project that waits for its user opens its question. */
export class StandardWorkspaceService {
  readonly #options: StandardWorkspaceOptions

  constructor(options: StandardWorkspaceOptions) {
    this.#options = options
  }

  async load(projectId: string): Promise<StandardWorkflowWorkspace> {
    const project = await requireActiveProject(this.#options.projects, projectId)
    if (project.workflowType !== "generate-pptx") {
      throw new Error("Standard workspace requires Generate PPTX workflow")
    }
    const { sources: documents, outline: outlines } = this.#options
    const [stored, outline] = await Promise.all([
      documents.list(project.id),
      outlines.load(project.id, project.statusRevision),
    ])
    // While planning is under way, PARSING is taken as true. Otherwise it is left over from work
    // that has ended, and showing it as IMPORTED also lets #capabilities offer another reading.
    // Only the view changes; nothing is written back.
    const sources = this.#isPlanning(project) ? stored : stored.map(unlessInterrupted)
    const confirmation = await this.#confirmation(project, outline)
    // Once it is settled, the project's revision moves on without it.
    const settled = confirmation.stage === "completed" ? await outlines.loadLatest(project.id) : outline
    // Disabled sources are left out of the list, while #capabilities receives the full set.
    return standardWorkflowWorkspaceSchema.parse({
      projectId: project.id,
      projectName: project.name,
      projectRevision: project.statusRevision,
      template: project.template,
      sources: sources.filter(({ enabled }) => enabled).map(itemOf),
      outline: settled.map(pageOf),
      confirmation,
      capabilities: this.#capabilities(project, sources),
    })
  }

  /**
   * The first case that fits wins, so the order counts: gathering, planning under way, a missing
   * outline, an open question, and last the states after the questions.
   */
  async #confirmation(
    project: ProjectSnapshot,
    outline: readonly OutlinePage[],
  ): Promise<StandardWorkflowConfirmation> {
    const { status, statusRevision: projectRevision, failure } = project
    const { canReadDocuments, confirmation, templates } = this.#options
    if (gathering.has(status)) {
      return canReadDocuments
        ? { stage: "preparing", projectRevision }
        : { stage: "unavailable", projectRevision, reason: "SOURCE_PARSER_RUNTIME_UNAVAILABLE" }
    }
    const stage = stageOf(project)
    // This has to come before the check for a missing outline, or an outline still being written
    // would be shown as missing. For stage1 the spread of false adds no `writing` field.
    if (stage && this.#isPlanning(project)) {
      // What the agent has published so far, it may still correct.
      return { stage: "preparing", projectRevision, ...(stage === "final" && { writing: "outline" as const }) }
    }
    // The final question cannot be answered without pages, so it is not opened. This is the state
    // in which regenerateOutline can write them.
    if (stage === "final" && outline.length === 0) return { stage: "outline-missing", projectRevision }
    if (stage) {
      if (!confirmation) return { stage: "unavailable", projectRevision, reason: "DAZ_UREZID_RUNTIME_UNAVAILABLE" }
      try {
        const { record, challenge } = await confirmation.open(project.id)
        return confirmationView(project, record, challenge, await templates.list(project))
      } catch (cause) {
        // Recommendations that are still pending are no failure: the page shows the project as
        // preparing, and a later load tries again. Other errors go to the caller.
        if (cause instanceof DazUrezidRecommendationsPendingError) return { stage: "preparing", projectRevision }
        throw cause
      }
    }
    const isOver = status === "CANCELLED" || status === "ARCHIVED"
    // A failed project still counts as settled if it failed during generation. A recoveryState of
    // GENERATING leads to `completed`, while ANALYZING, or a FAILED status without a failure,
    // throws.
    const hasFailedBefore = status === "FAILED" && !(failure && generating.has(failure.recoveryState))
    if (isOver || hasFailedBefore) throw new Error(`Standard Project is not actionable in state ${status}`)
    return { stage: "completed", projectRevision }
  }

  #capabilities(
    project: ProjectSnapshot,
    sources: readonly ProjectSourceRecord[],
  ): StandardWorkflowWorkspace["capabilities"] {
    const { status } = project
    const isFree = !this.#isPlanning(project)
    // One enabled document that is waiting or has failed is enough, even if the others are read.
    // Sources that are all read also qualify, so the step can be repeated for them.
    const canBeRead =
      enabledDocuments(sources).some((source) => source.status === "IMPORTED" || source.status === "FAILED") ||
      areAllRead(sources)
    return {
      importSources: this.#capability(isFree && acceptsDocuments(status)),
      retrySource: this.#capability(isFree && canBeRead && (status === "IMPORTING" || status === "ANALYZING")),
    }
  }

  #capability(available: boolean): StandardWorkflowCapability {
    // Tested first, so the missing parser is the reason given even when the project's state would
    // rule out the action as well.
    if (!this.#options.canReadDocuments) return { available: false, reason: "SOURCE_PARSER_RUNTIME_UNAVAILABLE" }
    return available ? { available } : { available, reason: "PROJECT_STATE_UNAVAILABLE" }
  }

  #isPlanning({ id }: ProjectSnapshot): boolean {
    return this.#options.work.isUnderWay(id, "planning")
  }
}

/** What nobody reads any more has yet to be read. */
const unlessInterrupted = (source: ProjectSourceRecord): ProjectSourceRecord =>
  source.status === "PARSING" ? { ...source, status: "IMPORTED" } : source

const itemOf = (source: ProjectSourceRecord): StandardSourceItem => {
  // Fields are picked by name, so others in the record, such as `enabled`, stay out of the view.
  // An undefined summary or failureCode is left out altogether instead of appearing as a key
  // without a value.
  const { id, name, kind, size, status, primary, summary, failureCode } = source
  return {
    ...{ id, name, kind, size, status, primary },
    ...(summary !== undefined && { summary }),
    ...(failureCode !== undefined && { failureCode }),
  }
}

/**
 * Leaves out the project id, revision and time, which StandardOutlineService stamps on again when
 * the edited pages come back.
 */
const pageOf = ({ id, pageNumber, pageType, title, purpose, locked }: OutlinePage): StandardOutlineItem => ({
  ...{ id, pageNumber, pageType, title, purpose, locked },
})
