/*
 * Checks a project before work on it resumes, by comparing the snapshot passed in with
 * project.json, the slide rows and the files in the project folder. The rules run in a fixed
 * order: snapshot, roster, quality report, latest export. How much is demanded depends on the
 * state in which work would go on, so an early project may have a partial roster while one under
 * review needs all its pages. Nothing is written; a broken rule rejects the promise.
 */
import { readFile, realpath } from "node:fs/promises"
import { dirname, isAbsolute, join } from "node:path"
import { projectSnapshotSchema, type ProjectSnapshot, type ProjectStatus } from "@vantelo/contracts/project"
import { requireArtifactFile } from "./artifactFile.ts"
import { pageFile } from "./pageFiles.ts"
import { canonicalProjectFolder, samePath } from "../files/paths.ts"
import type { ProductDatabase, Row } from "./ProductDatabase.ts"
import { PROJECT_FILE, projectSnapshotText } from "./projectSnapshotFile.ts"

/** What has to lie in the database and the project folder before work on a project resumes. */

const COMPLETE_ROSTER_STATES: ReadonlySet<ProjectStatus> = new Set([
  "QUALITY_CHECKING",
  "READY_FOR_REVIEW",
  "EXPORTING",
  "COMPLETED",
])
/**
 * QUALITY_CHECKING is absent here although it needs the complete roster: a project in that state
 * passes without a report.
 */
const QUALITY_REPORT_STATES: ReadonlySet<ProjectStatus> = new Set(["READY_FOR_REVIEW", "EXPORTING", "COMPLETED"])

/** A failed project needs what the state needs to which recovery returns it, as far as that is a check or an export. */
const stateToResume = ({ status, failure }: ProjectSnapshot): ProjectStatus =>
  status === "FAILED" && (failure?.recoveryState === "QUALITY_CHECKING" || failure?.recoveryState === "EXPORTING")
    ? failure.recoveryState
    : status

/**
 * Applies only in the states that need a complete roster. A beautified deck of one page passes,
 * while any other workflow with a page count of 2 fails even if both slides are there.
 */
const minimumPageCount = ({ workflowType }: ProjectSnapshot) => (workflowType === "beautify-pptx" ? 1 : 3)

/** Fails with the first rule that the project breaks. */
export const validateCheckpoint = async (database: ProductDatabase, input: ProjectSnapshot): Promise<void> => {
  const project = projectSnapshotSchema.parse(input)
  const folder = await canonicalProjectFolder(project.projectPath)
  // Comes first, so that the roster and the files are judged by a snapshot on which both stores
  // agree.
  await requireSameSnapshot(folder, project)
  requireRoster(database, folder, project)
  if (QUALITY_REPORT_STATES.has(stateToResume(project))) {
    requireArtifact(folder, "validation", "validation/svg_quality_report.json")
  }
  // Asked for in any state: once a project names a latest export, its row and both files must be
  // there.
  if (project.latestExportId) requireExport(database, folder, project.id, project.latestExportId)
}

const requireSameSnapshot = async (folder: string, project: ProjectSnapshot) => {
  // Links are resolved before the directory is compared, so a project.json that links to another
  // folder is refused. A missing file already fails here.
  const path = await realpath(join(folder, PROJECT_FILE))
  if (!samePath(dirname(path), folder)) throw new Error("Project snapshot escapes the project root")
  const stored = projectSnapshotSchema.parse(JSON.parse(await readFile(path, "utf8")))
  // Both sides pass through the same schema and the same text function, so the file's whitespace
  // makes no difference.
  if (projectSnapshotText(stored) !== projectSnapshotText(project)) {
    throw new Error("Project snapshot differs between SQLite and project.json")
  }
}

const requireRoster = (database: ProductDatabase, folder: string, project: ProjectSnapshot) => {
  const slides = database
    .prepare(
      `SELECT page_index, page_type, svg_source_path FROM slides
       WHERE project_id = ? ORDER BY page_index, id`,
    )
    .all(project.id)
  requireRosterSize(slides.length, project)
  // Rows come sorted by page_index, so position plus one must equal it. Indexes 1, 2, 2 fail at
  // the third row and 1, 3 at the second.
  for (const [index, slide] of slides.entries()) {
    requireArtifact(folder, "svg_output", requirePageFile(slide, index + 1, project.pageCount))
  }
}

const requireRosterSize = (slideCount: number, project: ProjectSnapshot) => {
  if (slideCount > project.pageCount) throw new Error("Slide roster exceeds the Project page count")
  if (!COMPLETE_ROSTER_STATES.has(stateToResume(project))) return
  if (project.pageCount < minimumPageCount(project) || slideCount !== project.pageCount) {
    throw new Error("Recovery checkpoint requires a complete Slide roster")
  }
}

const requirePageFile = (slide: Row, pageIndex: number, pageCount: number): string => {
  const expected = pageFile(pageIndex, String(slide["page_type"]), pageCount)
  if (slide["page_index"] !== pageIndex || slide["svg_source_path"] !== expected) {
    throw new Error("Recovery Slide roster is not consecutive or has an invalid path")
  }
  return expected
}

const requireExport = (database: ProductDatabase, folder: string, projectId: string, exportId: string) => {
  const version = database.prepare("SELECT project_id, pptx_path, report_path FROM exports WHERE id = ?").get(exportId)
  // A missing row gives undefined, which differs from the project's id, so it fails just like an
  // export of another project.
  if (version?.["project_id"] !== projectId) throw new Error("Latest Export Version is missing or mismatched")
  const { pptx_path: deck, report_path: report } = version
  if (typeof deck !== "string" || typeof report !== "string") {
    throw new Error("Latest Export Version paths are invalid")
  }
  requireArtifact(folder, "exports", deck)
  requireArtifact(folder, "validation", report)
}

const requireArtifact = (folder: string, directory: string, path: string) => {
  // join would place an absolute path beneath the folder instead of failing, hence the separate
  // check.
  if (isAbsolute(path)) throw new Error("Recovery artifact path must be relative")
  requireArtifactFile(folder, directory, path, `Recovery artifact escapes ${directory} or is not a file`)
}
