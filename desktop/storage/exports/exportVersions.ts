import { exportVersionSchema, type ExportVersion } from "@vantelo/contracts/export"
import type { ProductDatabase, Row } from "../ProductDatabase.ts"
import { recordTable } from "../recordTable.ts"

export const exportTable = recordTable("exports", exportVersionSchema, {
  id: "id",
  project_id: "projectId",
  version: "version",
  pptx_path: "pptxPath",
  report_path: "reportPath",
  page_count: "pageCount",
  file_size: "fileSize",
  status: "status",
  warnings_json: ["warnings", "json"],
  source_digest: "sourceDigest",
  daz_urezid_version: "dazUrezidVersion",
  created_at: "createdAt",
})

/** Versions of the first schema have neither a digest nor the version of their skill pack. No deck has this digest. */
const unknown = { source_digest: "0".repeat(64), daz_urezid_version: "unknown" }

export const exportFromRow = (row: Row): ExportVersion =>
  exportTable.fromRow({
    ...row,
    source_digest: row["source_digest"] ?? unknown.source_digest,
    daz_urezid_version: row["daz_urezid_version"] ?? unknown.daz_urezid_version,
  })

/** The number that follows the project's stored versions. */
export const followingVersion = (database: ProductDatabase, projectId: string): number => {
  // As text, since SQLite's numbers reach further than ours.
  const row = database
    .prepare("SELECT CAST(max(version) AS TEXT) AS latest FROM exports WHERE project_id = ?")
    .get(projectId)
  const latest = Number(row?.["latest"] ?? 0)
  if (!Number.isSafeInteger(latest) || latest < 0) throw new Error("Stored Export Version is invalid")
  return latest + 1
}
