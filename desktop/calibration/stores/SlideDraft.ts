import type { CalibrationVersion, NewCalibrationVersion } from "./CalibrationVersion.ts"
import type { ProductDatabase, Row } from "../../storage/ProductDatabase.ts"
import { recordTable } from "../../storage/recordTable.ts"
import { requireRelations, type Relations } from "../../storage/requireRelations.ts"
import { unchecked } from "./partTable.ts"
import { isDigest, isTimestamp, requireFilled } from "./recordRules.ts"

/** The saved edits of one page that no version holds yet. A slide has at most one draft. */
export interface SlideDraft {
  readonly projectId: string
  readonly slideId: string
  /** The version that was edited, and the digest of the page in it. */
  readonly baseVersionId: string
  readonly baseDigest: string
  readonly draftDigest: string
  /** Relative to the project folder. */
  readonly draftPath: string
  readonly status: "SAVED"
  readonly updatedAt: string
}

/**
 * Somebody else has changed the draft since it was read: the agent's tool works in another process. What was meant for the
 * earlier text isn't stored, and can be done again with the new one.
 */
export class DraftChanged extends Error {
  constructor(message = "Calibration Draft changed meanwhile") {
    super(message)
    this.name = "DraftChanged"
  }
}

/** A draft of an earlier version is nobody's any more: a restored version took its page back. */
export const isDraftOf = (
  { id, slides }: CalibrationVersion,
  { slideId, baseVersionId, baseDigest }: SlideDraft,
): boolean =>
  baseVersionId === id && slides.some((page) => page.slideId === slideId && page.contentDigest === baseDigest)

const relations: Relations<SlideDraft> = [
  [
    "Calibration Draft digest is invalid",
    ({ baseDigest, draftDigest }) => isDigest(baseDigest) && isDigest(draftDigest),
  ],
  [
    "Calibration Draft path is invalid",
    ({ draftPath }) => /^\.vantelo\/calibration\/drafts\/[0-9a-f-]+\.svg$/.test(draftPath),
  ],
  ["Calibration Draft state is invalid", ({ status, updatedAt }) => status === "SAVED" && isTimestamp(updatedAt)],
]

export const requireValidDraft = (draft: SlideDraft): void => {
  requireFilled({
    "Project ID": draft.projectId,
    "Slide ID": draft.slideId,
    "Calibration Version ID": draft.baseVersionId,
  })
  requireRelations(relations, draft)
}

const draftTable = recordTable("calibration_drafts", unchecked<SlideDraft>(), {
  project_id: "projectId",
  slide_id: "slideId",
  base_version_id: "baseVersionId",
  base_digest: "baseDigest",
  draft_digest: "draftDigest",
  draft_path: "draftPath",
  status: "status",
  updated_at: "updatedAt",
})

const fromRow = (row: Row): SlideDraft => {
  const draft: SlideDraft = { ...draftTable.fromRow(row), status: "SAVED" }
  requireValidDraft(draft)
  return draft
}

export const findDraft = (database: ProductDatabase, projectId: string, slideId: string): SlideDraft | undefined => {
  const row = database
    .prepare("SELECT * FROM calibration_drafts WHERE project_id = ? AND slide_id = ?")
    .get(projectId, slideId)
  return row && fromRow(row)
}

export const listDrafts = (database: ProductDatabase, projectId: string): SlideDraft[] =>
  database.prepare("SELECT * FROM calibration_drafts WHERE project_id = ?").all(projectId).map(fromRow)

/** In the place of the slide's earlier draft, if there is one. */
export const putDraft = (database: ProductDatabase, draft: SlideDraft): void => {
  database.prepare(draftTable.insertion.replace("INSERT", "INSERT OR REPLACE")).run(...draftTable.valuesOf(draft))
}

/** `expected` is the digest of the draft as it was read, or null when there was none. */
export const requireDraft = (
  database: ProductDatabase,
  { projectId, slideId }: Pick<SlideDraft, "projectId" | "slideId">,
  expected: string | null,
): void => {
  if ((findDraft(database, projectId, slideId)?.draftDigest ?? null) !== expected) throw new DraftChanged()
}

export const removeDraft = (database: ProductDatabase, projectId: string, slideId: string): void => {
  database.prepare("DELETE FROM calibration_drafts WHERE project_id = ? AND slide_id = ?").run(projectId, slideId)
}

/** Drafts of pages that are the same in the new version go on from there. */
export const moveOtherDrafts = (database: ProductDatabase, { id, projectId, baseVersionId }: NewCalibrationVersion) =>
  database
    .prepare(
      `UPDATE calibration_drafts SET base_version_id = ?1
       WHERE project_id = ?2 AND base_version_id = ?3 AND base_digest =
         (SELECT content_digest FROM calibration_version_slides page
          WHERE page.version_id = ?1 AND page.slide_id = calibration_drafts.slide_id)`,
    )
    .run(id, projectId, baseVersionId ?? null)
