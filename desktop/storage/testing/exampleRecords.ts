/*
 * Builds the records and files that storage tests start from. The simpler builders return plain
 * objects whose project id and revision come from the record they are given, so that records made
 * from one project fit together; fields passed by the caller replace the defaults. `addSlides`
 * also writes rows and page files, and `stageExport` writes files but no row. `everythingIn` reads
 * rows and files back, so a test can compare the state before a failed save with the state after
 * it.
 */
import { randomUUID } from "node:crypto"
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { exportVersionPaths, type ExportVersion } from "@vantelo/contracts/export"
import type { OutlinePage } from "@vantelo/contracts/outline"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { ProjectSourceRecord } from "@vantelo/contracts/projectSource"
import type { QualityCenterIssue, QualityRun } from "@vantelo/contracts/quality"
import { someDigest, someTime } from "@vantelo/contracts/testing/samples"
import type { ExportArtifact } from "../exports/exportFiles.ts"
import { pageFile } from "../pageFiles.ts"
import type { ProductDatabase } from "../ProductDatabase.ts"
import { saveRow } from "../rows.ts"
import type { temporaryStorage } from "./temporaryStorage.ts"

/** Records of a project as the stores take them, each with an id of its own. */

export const sourceOf = ({ id }: ProjectSnapshot, fields: Partial<ProjectSourceRecord> = {}): ProjectSourceRecord => ({
  id: randomUUID(),
  projectId: id,
  name: "Report.docx",
  originalPath: "/home/ada/Report.docx",
  projectPath: "sources/originals/Report.docx",
  kind: "DOCX",
  size: 12,
  status: "IMPORTED",
  enabled: true,
  primary: true,
  closedCorpus: false,
  createdAt: someTime,
  updatedAt: someTime,
  ...fields,
})

/**
 * Numbers start at 1 and only the first page is locked: a count of 3 gives Page 1 to Page 3 with
 * `locked` true, false, false. A count of 0 gives an empty outline.
 */
export const outlineOf = ({ id, statusRevision }: ProjectSnapshot, pageCount: number): OutlinePage[] =>
  Array.from({ length: pageCount }, (_, index) => ({
    id: randomUUID(),
    projectId: id,
    projectRevision: statusRevision,
    pageNumber: index + 1,
    pageType: "content",
    title: `Page ${index + 1}`,
    purpose: "",
    locked: index === 0,
    updatedAt: someTime,
  }))

/**
 * The run belongs to the revision that the project has at the time of the call. Since `fields` is
 * spread last, a caller can replace even the ids and the revision.
 */
export const qualityRunOf = (
  { id, statusRevision }: ProjectSnapshot,
  fields: Partial<QualityRun> = {},
): QualityRun => ({
  id: randomUUID(),
  projectId: id,
  projectRevision: statusRevision,
  status: "PASSED",
  checkedPages: 3,
  errorCount: 0,
  warningCount: 0,
  reportPath: "validation/svg_quality_report.json",
  sourceDigest: someDigest,
  createdAt: someTime,
  ...fields,
})

/**
 * Takes both ids from the run, so an issue points to the same project as its run unless `fields`
 * says otherwise.
 */
export const issueOf = (
  { id, projectId }: QualityRun,
  fields: Partial<QualityCenterIssue> = {},
): QualityCenterIssue => ({
  id: randomUUID(),
  runId: id,
  projectId,
  severity: "warning",
  message: "The text is small",
  resolution: "OPEN",
  createdAt: someTime,
  updatedAt: someTime,
  ...fields,
})

/** Generated pages of the project, with their rows and files. */
export const addSlides = (database: ProductDatabase, project: ProjectSnapshot, count = project.pageCount) =>
  Array.from({ length: count }, (_, index) => {
    // Holds what the row and the file have in common. The first slide gets index 1 and key P01.
    // The file name depends on the project's own page count, even if `count` asks for fewer
    // slides, and loses its folder here because the row and the write below each add it again.
    const slide = {
      slideId: randomUUID(),
      pageIndex: index + 1,
      pageKey: `P0${index + 1}`,
      file: pageFile(index + 1, "content", project.pageCount).replace("svg_output/", ""),
    }
    saveRow(database, "slides", {
      id: slide.slideId,
      project_id: project.id,
      page_key: slide.pageKey,
      page_index: slide.pageIndex,
      page_type: "content",
      status: "GENERATED",
      svg_source_path: `svg_output/${slide.file}`,
      is_locked: 0,
      has_unsaved_changes: 0,
      created_at: someTime,
      updated_at: someTime,
    })
    // `writeFileSync` creates no folders, so the project's svg_output has to exist already. The
    // page number in the text makes each file's content different.
    writeFileSync(join(project.projectPath, "svg_output", slide.file), `<svg>${index + 1}</svg>`)
    return slide
  })

/** A version that the runtime has staged and nobody has saved yet. */
export const stageExport = ({ id, projectPath }: ProjectSnapshot, version: number) => {
  // Version 2 gives a name that begins with export-v002, and the random id keeps two stagings of
  // the same version apart. The paths are relative to the project folder.
  const name = `.workflow-staging/export-v${String(version).padStart(3, "0")}-${randomUUID()}`
  const stagedArtifact: ExportArtifact = { pptxPath: `${name}.pptx`, reportPath: `${name}.report.json` }
  // Plain ASCII, so its length is also the file's size in bytes: "deck 2" makes `fileSize` 6.
  const deck = `deck ${version}`
  mkdirSync(join(projectPath, ".workflow-staging"), { recursive: true })
  writeFileSync(join(projectPath, stagedArtifact.pptxPath), deck)
  writeFileSync(join(projectPath, stagedArtifact.reportPath), "{}")
  const exportVersion: ExportVersion = {
    id: randomUUID(),
    projectId: id,
    version,
    ...exportVersionPaths(version),
    pageCount: 3,
    fileSize: deck.length,
    status: "SUCCEEDED",
    warnings: [],
    sourceDigest: someDigest,
    dazUrezidVersion: "6.4.0",
    createdAt: someTime,
  }
  // The record already carries the paths of `exportVersionPaths`, while the files still lie under
  // their staging names.
  return { exportVersion, stagedArtifact }
}

/** Everything that a failed save has to leave as it was: all rows, and all files of all projects. */
export const everythingIn = ({ database, projectsRoot }: ReturnType<typeof temporaryStorage>) => {
  // Asking the schema for the names covers tables that are added later. Ordering the rows by rowid
  // keeps two readings comparable, which requires that no table is declared WITHOUT ROWID.
  const tables = database.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all()
  // The file system promises no order, hence the sort after reading. Folders are left out, so an
  // empty one makes no difference.
  const files = readdirSync(projectsRoot, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  return {
    rows: tables.map(({ name }) => [name, database.prepare(`SELECT * FROM ${name} ORDER BY rowid`).all()]),
    files: files.map(({ parentPath, name }) => [parentPath, name, readFileSync(join(parentPath, name), "utf8")]).sort(),
  }
}
