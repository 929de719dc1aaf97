import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { findProposal, isChanged, listProposals, type StoredProposal } from "../stores/CalibrationProposal.ts"
import { findCurrentVersion } from "../stores/CalibrationVersion.ts"
import type { CalibrationVersionService, DeckChange, PageChange } from "../stores/CalibrationVersionService.ts"
import { isDraftOf, listDrafts, requireDraft, type SlideDraft } from "../stores/SlideDraft.ts"
import type { LocalSlideEditingPersistence } from "../svg-edit/LocalSlideEditingPersistence.ts"
import { isDeckScope } from "./slideEditScope.ts"

export interface Acceptance {
  readonly projectId: string
  readonly projectPath: string
  readonly proposalId: string
  readonly updatedAt: string
}

interface Parts {
  readonly database: ProductDatabase
  readonly slides: LocalSlideEditingPersistence
  readonly versionService: CalibrationVersionService
}

/** Makes one version of everything that a proposal for several pages changes, or changes nothing. */
export const acceptDeckProposal = async (
  parts: Parts,
  { projectId, projectPath, proposalId, updatedAt }: Acceptance,
): Promise<StoredProposal> => {
  const { database, versionService } = parts
  const find = () => {
    const proposal = findProposal(database, projectId, proposalId)
    if (!proposal) throw new Error("Calibration Proposal was not found")
    return proposal
  }
  const proposal = find()
  if (proposal.status !== "READY" || !proposal.pages.every(({ status }) => status === "READY")) {
    throw new Error("Calibration Proposal is not ready for atomic acceptance")
  }
  const change = await changeOf(parts, { id: projectId, projectPath }, proposal)
  const resolve = () => {
    const edited = new Set(change.pages.map(({ slideId }) => slideId))
    if (currentDrafts(database, projectId).some(({ slideId }) => edited.has(slideId))) {
      throw new Error("Calibration Proposal target Draft changed after generation")
    }
    const { changes } = database
      .prepare("UPDATE calibration_proposals SET status = 'ACCEPTED', updated_at = ? WHERE id = ? AND status = 'READY'")
      .run(updatedAt, proposalId)
    if (Number(changes) !== 1) throw new Error("Calibration Proposal was already resolved")
  }
  // Nobody needs another version of pages that were as their user wanted them.
  if (change.pages.length === 0) resolve()
  else await versionService.changeDeck(change, resolve)
  return find()
}

/** Vantelo used to leave a draft on every page of an accepted proposal. When all are still there they become its version. */
export const finishAcceptance = async (
  parts: Parts,
  project: Pick<ProjectSnapshot, "id" | "projectPath">,
): Promise<void> => {
  const { database, versionService } = parts
  const drafts = currentDrafts(database, project.id)
  if (drafts.length < 2) return
  const isAccepted = ({ status, scope }: StoredProposal) => status === "ACCEPTED" && isDeckScope(scope)
  const proposal = listProposals(database, project.id).findLast(isAccepted)
  const isWaiting = ({ slideId, beforeDigest, afterDigest }: StoredProposal["pages"][number]) => {
    const draft = drafts.find((each) => each.slideId === slideId)
    return draft?.baseDigest === beforeDigest && draft.draftDigest === afterDigest
  }
  const changed = proposal?.pages.filter(isChanged) ?? []
  if (!proposal || changed.length === 0 || !changed.every(isWaiting)) return
  const change = await changeOf(parts, project, proposal)
  await versionService.changeDeck(change, () => {
    for (const { slideId, afterDigest } of change.pages) {
      requireDraft(database, { projectId: project.id, slideId }, afterDigest)
    }
  })
}

const currentDrafts = (database: ProductDatabase, projectId: string): readonly SlideDraft[] => {
  const version = findCurrentVersion(database, projectId)
  return version ? listDrafts(database, projectId).filter((draft) => isDraftOf(version, draft)) : []
}

const changeOf = async (
  { database, slides }: Parts,
  { id: projectId, projectPath }: Pick<ProjectSnapshot, "id" | "projectPath">,
  { id, instruction, pages: proposed }: StoredProposal,
): Promise<DeckChange> => {
  const version = findCurrentVersion(database, projectId)
  if (!version) throw new Error("Current Calibration Version was not found")
  const pages: PageChange[] = []
  for (const { slideId, beforeDigest, afterDigest } of proposed.filter(isChanged)) {
    const page = await slides.load(projectId, slideId)
    const current = version.slides.find((slide) => slide.slideId === slideId)?.contentDigest
    if (!page || !afterDigest || current !== beforeDigest || page.sourceDigest !== beforeDigest) {
      throw new Error("Calibration Proposal page conflicts with the current Version")
    }
    pages.push({
      slideId,
      sourcePath: page.slide.svgSourcePath,
      projectRevision: page.project.statusRevision,
      revisionVersion: await slides.nextVersion(projectId, slideId),
      afterDigest,
    })
  }
  const intent = `proposal:${id}`
  return { projectId, projectPath, calibrationVersionId: version.id, pages, intent, instruction }
}
