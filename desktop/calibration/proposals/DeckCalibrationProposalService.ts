import { calibrationPageIdsSchema } from "@vantelo/contracts/calibration"
import type { CalibrationTask } from "@vantelo/contracts/calibrationCommands"
import { isChanged, progressOf, type ProposalPage, type StoredProposal } from "../stores/CalibrationProposal.ts"
import { type CalibrationVersion, requireCurrent } from "../stores/CalibrationVersion.ts"
import { isDraftOf } from "../stores/SlideDraft.ts"
import type { Acceptance } from "./acceptDeckProposal.ts"
import type { ProposalServiceOptions } from "./LocalCalibrationProposalService.ts"
import { isDeckScope, requireElements } from "./slideEditScope.ts"
import { requireSession, SlideEditTurns } from "./SlideEditTurns.ts"

interface Options extends Omit<ProposalServiceOptions, "versionService" | "content"> {
  readonly commit: (acceptance: Acceptance) => Promise<StoredProposal>
}

type DeckTask = Extract<CalibrationTask, { type: "REQUEST_DECK_CALIBRATION" }>

/** What the agent proposes for several pages: each has a turn of its own, and the user decides about all at once. */
export class DeckCalibrationProposalService {
  readonly #options: Options
  readonly #turns: SlideEditTurns
  readonly #now: () => string

  constructor({ now = () => new Date().toISOString(), ...options }: Options) {
    this.#options = options
    this.#turns = new SlideEditTurns(options.authorizations, options.transformer)
    this.#now = now
  }

  /** The pages that the agent is to work on, in their order. */
  async prepare(task: DeckTask, sessionId: string) {
    const { projectId, calibrationVersionId, scope, instruction } = task
    if (sessionId.trim() === "") throw new Error("Tessaret Session ID is required for Calibration")
    const active = await this.#options.proposals.loadActiveProposal(projectId)
    if (active) return retry(active, task)
    const version = await requireCurrent(this.#options.versions, projectId, calibrationVersionId)
    const all = version.slides.map(({ slideId }) => slideId)
    const pageIds = calibrationPageIdsSchema.parse(scope.kind === "SELECTED_PAGES" ? [...new Set(scope.pageIds)] : all)
    const pages: ProposalPage[] = []
    for (const slideId of pageIds) {
      const page = await this.#options.slides.load(projectId, slideId)
      const beforeDigest = version.slides.find((slide) => slide.slideId === slideId)?.contentDigest
      if (!page || beforeDigest !== page.sourceDigest) throw new Error("Calibration page source is stale")
      requireSession(page, sessionId)
      if (await this.#hasDraft(version, slideId)) {
        throw new Error("Deck Calibration requires target Drafts to be checkpointed first")
      }
      // A slide on which nothing can be changed keeps no other from it.
      if (this.#turns.isEditable(page)) pages.push({ slideId, status: "PENDING", beforeDigest })
    }
    requireElements(pages)
    const at = this.#now()
    const proposalId = this.#options.id()
    await this.#options.proposals.createProposal({
      id: proposalId,
      projectId,
      baseVersionId: version.id,
      scope,
      instruction,
      risk: "HIGH",
      status: "RUNNING",
      pages,
      createdAt: at,
      updatedAt: at,
    })
    return { proposalId, pageIds: pages.map(({ slideId }) => slideId) }
  }

  /** The prompt for one page, which starts from what the page is now. */
  async resumePage(proposalId: string, projectId: string, slideId: string, sessionId: string): Promise<string> {
    const { proposals, versions, slides } = this.#options
    const proposal = await proposals.loadProposal(projectId, proposalId)
    const version = await versions.loadCurrentVersion(projectId)
    const page = await slides.load(projectId, slideId)
    if (!proposal || !isDeckScope(proposal.scope) || !version || !page) {
      throw new Error("Deck Calibration Proposal is not resumable")
    }
    const status = proposal.pages.find((each) => each.slideId === slideId)?.status
    const current = version.slides.find((each) => each.slideId === slideId)?.contentDigest
    if (!status || !current || status === "READY" || status === "CANCELLED") {
      throw new Error("Deck Calibration Proposal page is not resumable")
    }
    requireSession(page, sessionId)
    if (page.sourceDigest !== current) throw new Error("Calibration page source is stale")
    const at = this.#now()
    const change = { projectId, proposalId, slideId, updatedAt: at }
    if (await this.#hasDraft(version, slideId)) {
      await proposals.conflictProposalPage(change)
      throw new Error("Deck Calibration target Draft must be checkpointed before regeneration")
    }
    const scope = { kind: "PAGE", pageId: slideId } as const
    if (!this.#turns.isEditable(page)) {
      await proposals.conflictProposalPage(change)
      throw new Error("Calibration page can't be changed any more")
    }
    const authorizationId = this.#options.id()
    const { instruction } = proposal
    const prompt = await this.#turns.begin({ authorizationId, proposalId, page, sessionId, scope, instruction, at })
    try {
      await proposals.startProposalPage({ ...change, beforeDigest: current })
    } catch (failure) {
      await this.#turns.withdraw(authorizationId)
      throw failure
    }
    return prompt
  }

  failPage(proposalId: string, projectId: string, slideId: string, failureCode: string): Promise<StoredProposal> {
    const change = { projectId, proposalId, slideId, failureCode, updatedAt: this.#now() }
    return this.#options.proposals.failProposalPage(change)
  }

  /** All pages become one version, or those are marked that have changed since: another round can do them together. */
  async accept(proposalId: string, projectId: string, projectPath: string): Promise<StoredProposal> {
    const proposal = await this.#require(proposalId, projectId)
    const version = await this.#options.versions.loadCurrentVersion(projectId)
    if (!version) throw new Error("Current Calibration Version was not found")
    const updatedAt = this.#now()
    let outdated: StoredProposal | undefined
    for (const { slideId, beforeDigest } of proposal.pages.filter(isChanged)) {
      const current = version.slides.find((each) => each.slideId === slideId)?.contentDigest
      if (current === beforeDigest && !(await this.#hasDraft(version, slideId))) continue
      outdated = await this.#options.proposals.conflictProposalPage({ projectId, proposalId, slideId, updatedAt })
    }
    return outdated ?? this.#options.commit({ projectId, projectPath, proposalId, updatedAt })
  }

  /** Goes on with the pages that are done. */
  async shrink(proposalId: string, projectId: string, pageIds: readonly string[]): Promise<StoredProposal> {
    const proposal = await this.#require(proposalId, projectId)
    if (proposal.status !== "PARTIAL" && proposal.status !== "CONFLICTED") {
      throw new Error("Deck Calibration Proposal cannot be narrowed")
    }
    const ready = proposal.pages.filter(({ status }) => status === "READY")
    const wanted = new Set(pageIds)
    if (ready.length === 0 || wanted.size !== ready.length || !ready.every(({ slideId }) => wanted.has(slideId))) {
      throw new Error("Deck Calibration Proposal can only narrow to every completed page")
    }
    const at = this.#now()
    return this.#options.proposals.replaceProposal(projectId, proposalId, {
      ...proposal,
      id: this.#options.id(),
      scope: { kind: "SELECTED_PAGES", pageIds: [...wanted] },
      status: "READY",
      summary: progressOf(ready),
      pages: ready,
      createdAt: at,
      updatedAt: at,
    })
  }

  reject(proposalId: string, projectId: string): Promise<StoredProposal> {
    return this.#resolve(proposalId, projectId, "REJECTED")
  }

  cancel(proposalId: string, projectId: string): Promise<StoredProposal> {
    return this.#resolve(proposalId, projectId, "CANCELLED")
  }

  async #hasDraft(version: CalibrationVersion, slideId: string): Promise<boolean> {
    const draft = await this.#options.versions.loadDraft(version.projectId, slideId)
    return draft !== undefined && isDraftOf(version, draft)
  }

  async #resolve(proposalId: string, projectId: string, status: "REJECTED" | "CANCELLED"): Promise<StoredProposal> {
    const { baseVersionId: expectedBaseVersionId } = await this.#require(proposalId, projectId)
    const change = { projectId, proposalId, expectedBaseVersionId, status, updatedAt: this.#now() }
    return this.#options.proposals.resolveProposal(change)
  }

  async #require(proposalId: string, projectId: string): Promise<StoredProposal> {
    const proposal = await this.#options.proposals.loadProposal(projectId, proposalId)
    if (!proposal || !isDeckScope(proposal.scope)) throw new Error("Deck Calibration Proposal was not found")
    return proposal
  }
}

/** The same request again means the pages that didn't work out, and those to which the agent never came. */
const retry = (active: StoredProposal, { scope, instruction }: DeckTask) => {
  const isSame = active.instruction === instruction && JSON.stringify(active.scope) === JSON.stringify(scope)
  if (!isSame || (active.status !== "PARTIAL" && active.status !== "CONFLICTED")) {
    throw new Error("Calibration Project already has an active Proposal")
  }
  const pageIds = active.pages
    .filter(({ status }) => status === "FAILED" || status === "CONFLICTED" || status === "PENDING")
    .map(({ slideId }) => slideId)
  if (pageIds.length === 0) throw new Error("Deck Calibration Proposal has no failed pages to retry")
  return { proposalId: active.id, pageIds }
}
