/*
 * Stores the revisions, adds the version, drops the drafts that went into it and marks the revised
 * slides unchecked. It opens no transaction, so whether the steps succeed or fail together rests
 * with the caller.
 */
import type { SlideRevision } from "@vantelo/contracts/slideEditing"
import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { addVersion, type CalibrationVersion, type NewCalibrationVersion } from "./CalibrationVersion.ts"
import { revisionTable } from "./revisionTable.ts"
import { moveOtherDrafts, removeDraft } from "./SlideDraft.ts"

/** Makes the version the current one, with a revision for each page that differs from the one before. */
export const addRevisedVersion = (
  database: ProductDatabase,
  version: NewCalibrationVersion,
  revisions: readonly SlideRevision[],
): CalibrationVersion => {
  for (const revision of revisions) revisionTable.insert(database, revision)
  const added = addVersion(database, version)
  // These have to go before `moveOtherDrafts`, which would otherwise find them among the drafts to
  // carry over.
  for (const { projectId, slideId } of revisions) removeDraft(database, projectId, slideId)
  moveOtherDrafts(database, version)
  for (const revision of revisions) markUnchecked(database, revision)
  return added
}

/**
 * `updated_at` takes the revision's own time, so slide and revision agree.
 */
const markUnchecked = (database: ProductDatabase, { projectId, slideId, createdAt }: SlideRevision) =>
  database
    .prepare(
      `UPDATE slides SET quality_status = NULL, has_unsaved_changes = 0, updated_at = ?
       WHERE project_id = ? AND id = ?`,
    )
    .run(createdAt, projectId, slideId)
