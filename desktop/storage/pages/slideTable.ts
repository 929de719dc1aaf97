/*
 * Maps slide rows to records and back for several stores; lock, unsaved changes and quality status
 * aren't part of the record.
 */
import { generatedSlideSchema } from "@vantelo/contracts/generatedSlide"
import { recordTable } from "../recordTable.ts"

export const slideTable = recordTable("slides", generatedSlideSchema, {
  id: "id",
  project_id: "projectId",
  page_key: "pageKey",
  page_index: "pageIndex",
  page_type: "pageType",
  status: "status",
  svg_source_path: "svgSourcePath",
  created_at: "createdAt",
  updated_at: "updatedAt",
})
