import type { CommandOf } from "@vantelo/contracts/calibrationCommands"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { type ProjectFinder, requireActiveProject } from "../../lifecycle/project/requireActiveProject.ts"
import { isChanged, type StoredProposal } from "../stores/CalibrationProposal.ts"
import type { SqliteCalibrationProposalPersistence } from "../stores/SqliteCalibrationProposalPersistence.ts"
import type { DeckCalibrationProposalService } from "./DeckCalibrationProposalService.ts"
import type { LocalCalibrationProposalService } from "./LocalCalibrationProposalService.ts"
import { isDeckScope } from "./slideEditScope.ts"

interface Options {
  readonly projects: ProjectFinder
  readonly proposals: SqliteCalibrationProposalPersistence
  readonly local: LocalCalibrationProposalService
  readonly deck: DeckCalibrationProposalService
  /** Gives the pages back that another program has changed. */
  readonly settle: (project: ProjectSnapshot) => Promise<void>
  /** Keeps the user's own draft of a page among the steps to undo, before the proposal takes its place. */
  readonly rememberDraft: (projectId: string, pageId: string) => Promise<void>
  readonly forgetSteps: (projectId: string, pageId: string) => void
}

/** What the user says to a proposal, for one page or for many. */
export class ProposalDecisions {
  readonly #options: Options

  constructor(options: Options) {
    this.#options = options
  }

  async accept({ projectId, proposalId }: CommandOf<"ACCEPT_PROPOSAL">): Promise<void> {
    const { projects, proposals, local, deck, settle, rememberDraft, forgetSteps } = this.#options
    const proposal = await proposals.loadProposal(projectId, proposalId)
    const pageIds = proposal?.pages.filter(isChanged).map(({ slideId }) => slideId) ?? []
    if (isForDeck(proposal)) {
      const project = await requireActiveProject(projects, projectId)
      await settle(project)
      const { status } = await deck.accept(proposalId, projectId, project.projectPath)
      if (status === "ACCEPTED") for (const pageId of pageIds) forgetSteps(projectId, pageId)
      return
    }
    for (const pageId of pageIds) await rememberDraft(projectId, pageId)
    await local.accept(proposalId, projectId)
  }

  async reject({ projectId, calibrationVersionId, proposalId }: CommandOf<"REJECT_PROPOSAL">): Promise<void> {
    const { proposals, local, deck } = this.#options
    const proposal = await proposals.loadProposal(projectId, proposalId)
    if (isForDeck(proposal)) await deck.reject(proposalId, projectId)
    // The deck may have had new versions since: nobody could be rid of the proposal then.
    else await local.reject(proposalId, projectId, proposal?.baseVersionId ?? calibrationVersionId)
  }

  async shrink({ projectId, proposalId, pageIds }: CommandOf<"SHRINK_PROPOSAL">): Promise<void> {
    await this.#options.deck.shrink(proposalId, projectId, pageIds)
  }
}

const isForDeck = (proposal: StoredProposal | undefined) => proposal !== undefined && isDeckScope(proposal.scope)
