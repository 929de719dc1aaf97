/**
 * Accepting a proposal for several pages gives each its draft, or none. The rows decide, all in one transaction; the files
 * follow from the edited pages that are stored already, and `restoreDraftFiles` makes up for a process that died between.
 */
import { rmSync } from "node:fs"
import { canonicalProjectFolder } from "../../files/paths.ts"
import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { transaction } from "../../storage/transaction.ts"
import { findProposal, isChanged, type StoredProposal } from "../stores/CalibrationProposal.ts"
import { findCurrentVersion } from "../stores/CalibrationVersion.ts"
import {
  draftFile,
  draftPathOf,
  readBlob,
  readBlobIfThere,
  readSvgIfThere,
  replaceSvg,
} from "../stores/calibrationFiles.ts"
import { findDraft, isDraftOf, listDrafts, putDraft } from "../stores/SlideDraft.ts"

export interface Acceptance {
  readonly projectId: string
  readonly projectPath: string
  readonly proposalId: string
  readonly updatedAt: string
}

export const acceptDeckProposal = async (
  database: ProductDatabase,
  { projectId, projectPath, proposalId, updatedAt }: Acceptance,
): Promise<StoredProposal> => {
  const folder = await canonicalProjectFolder(projectPath)
  const pages = editedPages(findProposal(database, projectId, proposalId))
  const edited = pages.map(({ slideId, afterDigest }) => ({ slideId, svg: readBlob(folder, afterDigest) }))
  const accepted = transaction(database, () => {
    const version = findCurrentVersion(database, projectId)
    if (!version) throw new Error("Current Calibration Version was not found")
    for (const { slideId, beforeDigest: baseDigest, afterDigest: draftDigest } of pages) {
      if (version.slides.find((slide) => slide.slideId === slideId)?.contentDigest !== baseDigest) {
        throw new Error("Calibration Proposal page conflicts with the current Version")
      }
      const draft = findDraft(database, projectId, slideId)
      if (draft && isDraftOf(version, draft)) {
        throw new Error("Calibration Proposal target Draft changed after generation")
      }
      // A file without a row is nobody's, and would be taken for a newer draft.
      rmSync(draftFile(folder, slideId), { force: true })
      const base = { projectId, slideId, baseVersionId: version.id, baseDigest }
      putDraft(database, { ...base, draftDigest, draftPath: draftPathOf(slideId), status: "SAVED", updatedAt })
    }
    const { changes } = database
      .prepare("UPDATE calibration_proposals SET status = 'ACCEPTED', updated_at = ? WHERE id = ? AND status = 'READY'")
      .run(updatedAt, proposalId)
    if (Number(changes) !== 1) throw new Error("Calibration Proposal was already resolved")
    return findProposal(database, projectId, proposalId)
  })
  for (const { slideId, svg } of edited) replaceSvg(draftFile(folder, slideId), svg)
  if (!accepted) throw new Error("Calibration Proposal was not found")
  return accepted
}

const editedPages = (proposal: StoredProposal | undefined) => {
  if (!proposal) throw new Error("Calibration Proposal was not found")
  const pages = proposal.pages.flatMap(({ afterDigest, ...page }) =>
    page.status === "READY" && afterDigest ? [{ ...page, afterDigest }] : [],
  )
  if (proposal.status !== "READY" || pages.length !== proposal.pages.length) {
    throw new Error("Calibration Proposal is not ready for atomic acceptance")
  }
  return pages.filter(isChanged)
}

/** Writes the drafts of which only the rows exist. */
export const restoreDraftFiles = async (
  database: ProductDatabase,
  { id, projectPath }: { readonly id: string; readonly projectPath: string },
): Promise<void> => {
  const folder = await canonicalProjectFolder(projectPath)
  for (const { slideId, draftDigest } of listDrafts(database, id)) {
    const file = draftFile(folder, slideId)
    // An edit by hand isn't stored anywhere else.
    const svg = readSvgIfThere(file) ? undefined : readBlobIfThere(folder, draftDigest)
    // A failure has to be heard: without its file the row would be taken for a draft that was given up.
    if (svg) replaceSvg(file, svg)
  }
}
