import { pendingProposals } from "@vantelo/contracts/isPendingProposal"
import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { readTogether, transaction } from "../../storage/transaction.ts"
import {
  findActiveProposal,
  findLatestProposal,
  findProposal,
  insertProposal,
  progressOf,
  type ProposalPage,
  type StoredProposal,
  validProposal,
} from "./CalibrationProposal.ts"
import { currentVersionId, findCurrentVersion } from "./CalibrationVersion.ts"
import { isDigest, requireFilled } from "./recordRules.ts"

type ProposalStatus = StoredProposal["status"]

export interface ProposalChange {
  readonly projectId: string
  readonly proposalId: string
  readonly updatedAt: string
}

export interface ProposalPageChange extends ProposalChange {
  readonly slideId: string
}

export interface CompletedPage extends ProposalPageChange {
  readonly expectedBeforeDigest: string
  readonly afterDigest: string
  readonly summary: string
  readonly risk: StoredProposal["risk"]
}

export interface Resolution extends ProposalChange {
  readonly expectedBaseVersionId: string
  readonly status: "ACCEPTED" | "REJECTED" | "CANCELLED" | "CONFLICTED"
}

/**
 * What the agent proposes for each deck, from the first page that it works on to the user's decision. At most one
 * proposal of a project waits for somebody; those that are accepted, rejected or cancelled never change again.
 */
export class SqliteCalibrationProposalPersistence {
  readonly #database: ProductDatabase

  constructor(database: ProductDatabase) {
    this.#database = database
  }

  async loadActiveProposal(projectId: string): Promise<StoredProposal | undefined> {
    requireFilled({ "Project ID": projectId })
    return readTogether(this.#database, () => findActiveProposal(this.#database, projectId))
  }

  async loadProposal(projectId: string, proposalId: string): Promise<StoredProposal | undefined> {
    requireFilled({ "Project ID": projectId, "Proposal ID": proposalId })
    return readTogether(this.#database, () => findProposal(this.#database, projectId, proposalId))
  }

  async loadLatestProposal(projectId: string): Promise<StoredProposal | undefined> {
    requireFilled({ "Project ID": projectId })
    return readTogether(this.#database, () => findLatestProposal(this.#database, projectId))
  }

  async createProposal(input: StoredProposal): Promise<void> {
    const proposal = validProposal(input)
    transaction(this.#database, () => {
      if (findActiveProposal(this.#database, proposal.projectId)) {
        throw new Error("Calibration Project already has an active Proposal")
      }
      this.#requireCurrentBase(proposal)
      insertProposal(this.#database, proposal)
    })
  }

  /** Narrows a proposal to pages that are ready: the new one takes the place of the previous one, which is rejected. */
  async replaceProposal(projectId: string, previousId: string, input: StoredProposal): Promise<StoredProposal> {
    const proposal = validProposal(input)
    if (!isReplacement(proposal, projectId, previousId)) throw new Error("Replacement Calibration Proposal is invalid")
    return this.#change({ projectId, proposalId: previousId }, (previous) => {
      requireStatus(previous, ["PARTIAL", "CONFLICTED"], "Calibration Proposal cannot be replaced")
      if (previous.baseVersionId !== proposal.baseVersionId) throw new Error("Calibration Proposal cannot be replaced")
      this.#update(previous, { status: "REJECTED", updatedAt: proposal.createdAt })
      if (!proposal.pages.every((page) => isCompletedIn(previous, page))) {
        throw new Error("Replacement Calibration Proposal page was not completed")
      }
      const pages = proposal.pages.map((page) => ({ ...page, failureCode: undefined }))
      insertProposal(this.#database, { ...proposal, pages })
      return proposal.id
    })
  }

  async startProposalPage(change: ProposalPageChange & { readonly beforeDigest: string }): Promise<StoredProposal> {
    const { slideId, beforeDigest, updatedAt } = change
    requireDigest(beforeDigest)
    return this.#change(change, (proposal) => {
      requireStatus(proposal, ["RUNNING", "PARTIAL", "CONFLICTED"], "Calibration Proposal is not resumable")
      const page = pageOf(proposal, slideId)
      if (!page || !["PENDING", "RUNNING", "FAILED", "CONFLICTED"].includes(page.status)) {
        throw new Error("Calibration Proposal page is not resumable")
      }
      this.#updatePage(proposal, { slideId, beforeDigest, status: "RUNNING" })
      this.#update(proposal, { status: "RUNNING", updatedAt })
    })
  }

  async completeProposalPage(change: CompletedPage): Promise<StoredProposal> {
    const { slideId, expectedBeforeDigest, afterDigest, summary, risk, updatedAt } = change
    requireDigest(expectedBeforeDigest)
    requireDigest(afterDigest)
    requireFilled({ "Proposal summary": summary })
    return this.#change(change, (proposal) => {
      requireStatus(proposal, ["RUNNING", "PARTIAL"], "Calibration Proposal is not running")
      if (proposal.risk === "HIGH" && risk === "LOW") {
        throw new Error("Calibration Proposal risk cannot be lowered")
      }
      const page = pageOf(proposal, slideId)
      if (page?.status !== "RUNNING" || page.beforeDigest !== expectedBeforeDigest) {
        throw new Error("Calibration Proposal page source changed")
      }
      const ready: ProposalPage = { slideId, beforeDigest: page.beforeDigest, status: "READY", afterDigest, summary }
      this.#updatePage(proposal, ready)
      const pages = withPage(proposal, ready)
      const status = statusOf(pages)
      const isWhole = status === "READY" && pages.length === 1
      this.#update(proposal, { status, risk, summary: isWhole ? summary : progressOf(pages), updatedAt })
    })
  }

  async failProposalPage(change: ProposalPageChange & { readonly failureCode: string }): Promise<StoredProposal> {
    const { slideId, failureCode, updatedAt } = change
    requireFilled({ "Proposal failure code": failureCode })
    return this.#change(change, (proposal) => {
      requireStatus(proposal, ["RUNNING", "PARTIAL"], "Calibration Proposal is not running")
      const page = pageOf(proposal, slideId)
      if (page?.status !== "RUNNING") throw new Error("Calibration Proposal page is not running")
      const failed: ProposalPage = { slideId, beforeDigest: page.beforeDigest, status: "FAILED", failureCode }
      this.#updatePage(proposal, failed)
      const pages = withPage(proposal, failed)
      this.#update(proposal, { status: statusOf(pages), summary: progressOf(pages), updatedAt })
    })
  }

  /** The page has changed under the proposal. */
  async conflictProposalPage(change: ProposalPageChange): Promise<StoredProposal> {
    const { slideId, updatedAt } = change
    return this.#change(change, (proposal) => {
      requireStatus(proposal, pendingProposals, "Calibration Proposal is not active")
      const page = pageOf(proposal, slideId)
      if (!page || page.status === "CANCELLED") throw new Error("Calibration Proposal page cannot be conflicted")
      const { beforeDigest } = page
      this.#updatePage(proposal, { slideId, beforeDigest, status: "CONFLICTED", failureCode: "SOURCE_CONFLICT" })
      this.#update(proposal, { status: "CONFLICTED", updatedAt })
    })
  }

  async resolveProposal(change: Resolution): Promise<StoredProposal> {
    const { expectedBaseVersionId, status, updatedAt } = change
    return this.#change(change, (proposal) => {
      if (proposal.baseVersionId !== expectedBaseVersionId) {
        throw new Error("Calibration Proposal base Version changed")
      }
      requireStatus(proposal, pendingProposals, "Calibration Proposal is already resolved")
      if (status === "ACCEPTED") this.#requireSamePages(proposal)
      this.#update(proposal, { status, updatedAt })
      if (status !== "CANCELLED" && status !== "CONFLICTED") return
      this.#database
        .prepare("UPDATE calibration_proposal_pages SET status = ? WHERE proposal_id = ?")
        .run(status, proposal.id)
    })
  }

  /** Answers with the proposal after the change, or with the one whose id the change names. */
  #change(
    { projectId, proposalId }: Omit<ProposalChange, "updatedAt">,
    change: (proposal: StoredProposal) => string | void,
  ): StoredProposal {
    return transaction(this.#database, () => {
      const changedId = change(this.#require(projectId, proposalId)) ?? proposalId
      return this.#require(projectId, changedId)
    })
  }

  #require(projectId: string, proposalId: string): StoredProposal {
    const proposal = findProposal(this.#database, projectId, proposalId)
    if (!proposal) throw new Error("Calibration Proposal was not found")
    return proposal
  }

  #requireCurrentBase({ projectId, baseVersionId }: StoredProposal) {
    if (currentVersionId(this.#database, projectId) !== baseVersionId) {
      throw new Error("Calibration Proposal base Version is stale")
    }
  }

  /** Its other slides may have changed: those aren't touched. */
  #requireSamePages({ projectId, pages }: StoredProposal) {
    const version = findCurrentVersion(this.#database, projectId)
    const isSame = ({ slideId, beforeDigest }: ProposalPage) =>
      version?.slides.some((slide) => slide.slideId === slideId && slide.contentDigest === beforeDigest)
    if (!pages.every(isSame)) throw new Error("Calibration Proposal base content is stale")
  }

  #update(
    proposal: StoredProposal,
    changes: Pick<StoredProposal, "status" | "updatedAt"> & Partial<Pick<StoredProposal, "risk" | "summary">>,
  ) {
    const { status, risk, summary, updatedAt, id } = { ...proposal, ...changes }
    this.#database
      .prepare("UPDATE calibration_proposals SET status = ?, risk = ?, summary = ?, updated_at = ? WHERE id = ?")
      .run(status, risk, summary ?? null, updatedAt, id)
  }

  #updatePage(
    { id }: StoredProposal,
    { slideId, status, beforeDigest, afterDigest, summary, failureCode }: ProposalPage,
  ) {
    this.#database
      .prepare(
        `UPDATE calibration_proposal_pages
         SET status = ?, before_digest = ?, after_digest = ?, summary = ?, failure_code = ?
         WHERE proposal_id = ? AND slide_id = ?`,
      )
      .run(status, beforeDigest, afterDigest ?? null, summary ?? null, failureCode ?? null, id, slideId)
  }
}

const requireDigest = (digest: string) => {
  if (!isDigest(digest)) throw new Error("Calibration Proposal digest is invalid")
}

const requireStatus = ({ status }: StoredProposal, allowed: readonly ProposalStatus[], failure: string) => {
  if (!allowed.includes(status)) throw new Error(failure)
}

const pageOf = ({ pages }: StoredProposal, slideId: string) => pages.find((page) => page.slideId === slideId)

const withPage = ({ pages }: StoredProposal, changed: ProposalPage) =>
  pages.map((page) => (page.slideId === changed.slideId ? changed : page))

const statusOf = (pages: readonly ProposalPage[]): ProposalStatus => {
  if (pages.every(({ status }) => status === "READY")) return "READY"
  return pages.some(({ status }) => status === "CONFLICTED") ? "CONFLICTED" : "PARTIAL"
}

const isReplacement = ({ id, projectId, scope, status, pages }: StoredProposal, ownerId: string, previousId: string) =>
  scope.kind === "SELECTED_PAGES" &&
  projectId === ownerId &&
  id !== previousId &&
  status === "READY" &&
  scope.pageIds.length === pages.length &&
  pages.every((page) => page.status === "READY" && page.afterDigest && scope.pageIds.includes(page.slideId))

const isCompletedIn = (previous: StoredProposal, { slideId, afterDigest }: ProposalPage) => {
  const page = pageOf(previous, slideId)
  return page?.status === "READY" && page.afterDigest === afterDigest
}
