import { type CalibrationFocus, calibrationFocusSchema, type CalibrationProposal } from "@vantelo/contracts/calibration"
import type { ProjectSnapshot, ProjectStatus } from "@vantelo/contracts/project"
import type { QualityCenterSnapshot } from "@vantelo/contracts/quality"
import type { ExportHistoryService } from "../../lifecycle/export/ExportHistoryService.ts"
import type { SqliteWorkflowPersistence } from "../../lifecycle/workflow/SqliteWorkflowPersistence.ts"
import { type ProjectFinder, requireActiveProject } from "../../lifecycle/project/requireActiveProject.ts"
import type { QualityCenterService } from "../../lifecycle/quality/QualityCenterService.ts"
import { isDeckScope } from "../proposals/slideEditScope.ts"
import { ruleIdOf } from "../stores/CheckEvidence.ts"
import type { CalibrationVersion } from "../stores/CalibrationVersion.ts"
import type { StoredProposal } from "../stores/CalibrationProposal.ts"
import type { LocalCalibrationContentStore } from "../stores/LocalCalibrationContentStore.ts"
import type { SlideDraft } from "../stores/SlideDraft.ts"
import type { SqliteCalibrationProposalPersistence } from "../stores/SqliteCalibrationProposalPersistence.ts"
import type { SqliteCalibrationHistoryPersistence } from "../stores/SqliteCalibrationHistoryPersistence.ts"
import type { SqliteCalibrationPersistence } from "../stores/SqliteCalibrationPersistence.ts"
import type { LocalSlideEditingPersistence, SlideIndex } from "../svg-edit/LocalSlideEditingPersistence.ts"
import { calibrationIssueSeverity, calibrationIssueSummaryKey } from "./calibrationIssues.ts"
import { type CalibrationPages, type DeckSlide, pagePreview } from "./CalibrationPages.ts"
import { workflowActivity } from "./workflowActivity.ts"
import type { CalibrationSource } from "./CalibrationSource.ts"
import type { CalibrationVersionService } from "./CalibrationVersionService.ts"
import type { EditHistories } from "./EditHistories.ts"
import type { VanteloCalibrationEvidence } from "./VanteloCalibrationEvidence.ts"

export interface FocusStore {
  readonly read: (projectId: string) => unknown
  readonly write: (projectId: string, focus: CalibrationFocus) => void
}

export interface CalibrationReaderOptions {
  readonly projects: ProjectFinder
  readonly versions: SqliteCalibrationPersistence
  readonly versionService: CalibrationVersionService
  readonly slides: LocalSlideEditingPersistence
  readonly pages: CalibrationPages
  readonly evidence: VanteloCalibrationEvidence
  readonly quality: Pick<QualityCenterService, "load">
  readonly exports: Pick<ExportHistoryService, "load">
  readonly history: SqliteCalibrationHistoryPersistence
  readonly histories: EditHistories
  readonly focus: FocusStore
  readonly qualityAvailable: boolean
  readonly content: LocalCalibrationContentStore
  readonly proposals: SqliteCalibrationProposalPersistence
  readonly workflows: Pick<SqliteWorkflowPersistence, "loadLatestRun">
  readonly agentAvailable: (projectPath: string) => Promise<boolean>
  /** Brings files and rows together again that a dead process left apart. */
  readonly settle: (project: ProjectSnapshot) => Promise<void>
}

/** Its first version would hold what there is of the deck by now, for ever. */
const stillMade: ReadonlySet<ProjectStatus> = new Set(["PREPARING_RESOURCES", "GENERATING", "PAUSED", "CANCELLED"])

/** Reads the whole state of a deck in calibration. */
export class CalibrationReader {
  readonly #options: CalibrationReaderOptions

  constructor(options: CalibrationReaderOptions) {
    this.#options = options
  }

  async read(projectId: string): Promise<CalibrationSource> {
    // Before all that it changes: when it has ended, everything else is as it left it.
    const run = await this.#options.workflows.loadLatestRun(projectId, ["calibration-local", "deck-calibration"])
    const { projects, versions, slides, quality, exports, history, histories, evidence } = this.#options
    const project = await requireActiveProject(projects, projectId)
    await this.#options.settle(project)
    const index = await slides.loadIndex(projectId)
    if (!index || index.slides.length === 0) throw new Error("Calibration Project has no generated pages")
    const deck = await Promise.all(index.slides.map((each) => this.#load(projectId, each)))
    const version = await this.#currentVersion(project, deck)
    const checked = await quality.load(projectId)
    const delivered = await exports.load(projectId)
    const found = await Promise.all(deck.map(({ slide }) => versions.loadDraft(projectId, slide.id)))
    const drafts = found.filter((draft) => draft !== undefined).filter((draft) => draft.baseVersionId === version.id)
    const pages = await this.#options.pages.describe(project, deck, drafts)
    const texts = deck.map(({ slide, loaded }) => ({ id: slide.id, svg: loaded.svg }))
    const bundle = await evidence.synchronize(projectId, version, texts, checked)
    const stored = await this.#options.proposals.loadLatestProposal(projectId)
    if (stored) await this.#adoptAccepted(project, stored, drafts)
    const proposal = stored && (await this.#proposalView(project, stored))
    return {
      project: {
        id: project.id,
        name: project.name,
        pageCount: project.pageCount,
        revision: project.statusRevision,
      },
      version,
      pages,
      imageResources: index.imageResources,
      drafts,
      draftHistory: histories.latest(projectId, drafts[0]?.slideId),
      quality: qualityView(checked, delivered.versions),
      ...bundle,
      history: await history.load(projectId),
      exports: delivered.versions,
      focus: calibrationFocusSchema.safeParse(this.#options.focus.read(projectId)).data,
      // A silent engine keeps nobody from editing by hand.
      agentAvailable: await this.#options.agentAvailable(project.projectPath).catch(() => false),
      proposal,
      activity: run && workflowActivity(run, proposal),
      qualityAvailable: this.#options.qualityAvailable,
    }
  }

  async #load(projectId: string, indexed: SlideIndex["slides"][number]): Promise<DeckSlide> {
    const loaded = await this.#options.slides.load(projectId, indexed.slide.id)
    if (!loaded) throw new Error("Calibration page source was not found")
    return { ...indexed, loaded }
  }

  /** What the agent has made of one page can be undone like the user's own edits, and gives back those that it replaced. */
  async #adoptAccepted({ id, projectPath }: ProjectSnapshot, proposal: StoredProposal, drafts: readonly SlideDraft[]) {
    const page = proposal.pages[0]
    if (proposal.status !== "ACCEPTED" || isDeckScope(proposal.scope) || !page) return
    const draft = drafts.find(({ slideId }) => slideId === page.slideId)
    if (draft?.baseDigest !== page.beforeDigest || draft.draftDigest !== page.afterDigest) return
    const { content, histories } = this.#options
    const before = await content.readBlob(projectPath, page.beforeDigest)
    histories.adopt(id, page.slideId, before, await content.readDraft(projectPath, page.slideId, draft.draftDigest))
  }

  async #proposalView({ projectPath }: ProjectSnapshot, proposal: StoredProposal): Promise<CalibrationProposal> {
    // The texts of an old proposal may be gone, as from a folder that was copied without its hidden parts.
    const preview = async (digest: string) => {
      const svg = await this.#options.content.readBlob(projectPath, digest).catch(() => undefined)
      return svg && pagePreview(projectPath, svg)
    }
    const { id, baseVersionId, scope, risk, status, instruction, summary, createdAt, updatedAt } = proposal
    const pages = proposal.pages.map(async (page) => {
      const beforePreviewUrl = await preview(page.beforeDigest)
      const afterPreviewUrl = page.afterDigest && (await preview(page.afterDigest))
      return {
        pageId: page.slideId,
        status: page.status,
        ...(page.summary && { summary: page.summary }),
        ...(beforePreviewUrl && { beforePreviewUrl }),
        ...(afterPreviewUrl && { afterPreviewUrl }),
      }
    })
    return {
      id,
      baseCalibrationVersionId: baseVersionId,
      scope,
      risk,
      status,
      instruction,
      ...(summary && { summary }),
      pages: await Promise.all(pages),
      createdAt,
      updatedAt,
    }
  }

  async #currentVersion(project: ProjectSnapshot, deck: readonly DeckSlide[]): Promise<CalibrationVersion> {
    const { versions, versionService } = this.#options
    const current = await versions.loadCurrentVersion(project.id)
    if (current) return current
    if (stillMade.has(project.status)) throw new Error("Calibration Project is still being generated")
    const pages = deck.map(({ slide, loaded }) => ({
      slideId: slide.id,
      pageIndex: slide.pageIndex,
      svg: loaded.svg,
    }))
    return versionService.ensureBaseline({ projectId: project.id, projectPath: project.projectPath, pages })
  }
}

/** A delivered deck goes out again only after another check, unless it is the one that went out. */
const qualityView = (
  { run, issues, isCurrent, projectRevision, projectStatus }: QualityCenterSnapshot,
  exports: CalibrationSource["exports"],
): CalibrationSource["quality"] => ({
  projectRevision,
  runId: run?.id,
  current:
    isCurrent && (projectStatus === "READY_FOR_REVIEW" || exports.some(({ qualityRunId }) => qualityRunId === run?.id)),
  issues: issues.map((issue) => ({
    id: issue.id,
    severity: calibrationIssueSeverity(issue.scope, issue.severity),
    pageId: issue.slideId,
    ruleId: ruleIdOf(issue),
    summaryKey: calibrationIssueSummaryKey(issue.scope, issue.severity, issue.message),
  })),
})
