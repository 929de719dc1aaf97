/*
 * Maps quality runs and issues between records and their SQLite rows, and answers two questions
 * about them: which run of a project is the latest, and whether an issue still fits its slide.
 * Rows are read back through the schemas, so one that doesn't fit its schema fails on loading.
 */
import {
  qualityCenterIssueSchema,
  qualityRunSchema,
  type QualityCenterIssue,
  type QualityRun,
} from "@vantelo/contracts/quality"
import type { ProductDatabase } from "../ProductDatabase.ts"
import { recordTable } from "../recordTable.ts"

export const runTable = recordTable("quality_runs", qualityRunSchema, {
  id: "id",
  project_id: "projectId",
  project_revision: "projectRevision",
  status: "status",
  checked_pages: "checkedPages",
  error_count: "errorCount",
  warning_count: "warningCount",
  report_path: "reportPath",
  source_digest: "sourceDigest",
  created_at: "createdAt",
})

export const issueTable = recordTable("quality_issues", qualityCenterIssueSchema, {
  id: "id",
  run_id: "runId",
  project_id: "projectId",
  slide_id: "slideId",
  page_index: "pageIndex",
  page_key: "pageKey",
  file: "file",
  severity: "severity",
  scope: "scope",
  message: "message",
  resolution: "resolution",
  created_at: "createdAt",
  updated_at: "updatedAt",
})

/** Each check takes its project further. The clock may have been set back since the last one. */
export const findLatestRun = (database: ProductDatabase, projectId: string): QualityRun | undefined => {
  // For example, a run of revision 9 dated 2025 comes before one of revision 7 dated 2026. The id
  // makes the choice definite when revision and time are equal.
  const row = database
    .prepare(
      `SELECT * FROM quality_runs WHERE project_id = ?
       ORDER BY project_revision DESC, created_at DESC, id DESC LIMIT 1`,
    )
    .get(projectId)
  return row && runTable.fromRow(row)
}

/** Whether the slide that an issue names is still the page that was checked. */
export const isIssueOfItsSlide = (database: ProductDatabase, issue: QualityCenterIssue): boolean => {
  // An issue without a slide looks for `id = NULL`, which matches no row, so the answer is false.
  const slide = database
    .prepare("SELECT project_id, page_index, page_key, svg_source_path FROM slides WHERE id = ?")
    .get(issue.slideId ?? null)
  return (
    slide?.["project_id"] === issue.projectId &&
    slide["page_index"] === issue.pageIndex &&
    slide["page_key"] === issue.pageKey &&
    slide["svg_source_path"] === `svg_output/${issue.file}`
  )
}
