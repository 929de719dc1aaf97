/*
 * Ties the columns of `slide_revisions` to the fields of a revision, with the contract's schema
 * for its records; `addRevisedVersion` inserts through it.
 */
import { slideRevisionSchema } from "@vantelo/contracts/slideEditing"
import { recordTable } from "../../storage/recordTable.ts"

export const revisionTable = recordTable("slide_revisions", slideRevisionSchema, {
  id: "id",
  project_id: "projectId",
  slide_id: "slideId",
  source: "source",
  project_revision: "projectRevision",
  version: "version",
  before_path: "beforePath",
  after_path: "afterPath",
  before_digest: "beforeDigest",
  after_digest: "afterDigest",
  instruction: "instruction",
  created_at: "createdAt",
})
