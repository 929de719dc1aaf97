import { join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { canonicalProjectFolder } from "../../files/paths.ts"
import { sha256 } from "../../files/sha256.ts"
import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { transaction } from "../../storage/transaction.ts"
import {
  calibrationDirectory,
  draftFile,
  ensureBlob,
  pageFolder,
  pageSource,
  readBlob,
  readSvgIfThere,
  removeAbandoned,
  replaceSvg,
  setAsideTooLarge,
} from "./calibrationFiles.ts"
import { type CalibrationVersion, findCurrentVersion } from "./CalibrationVersion.ts"
import { isDraftOf, listDrafts, putDraft, removeDraft } from "./SlideDraft.ts"

/**
 * A process that dies while it saves a draft, makes a checkpoint or restores a version leaves files that are newer than
 * their rows. This brings both together again, before a project's calibration is read. Projects without one stay as they
 * are.
 *
 * Pages follow their version. What stood in their place stays among the blobs, also if another program has written it.
 * Drafts are the user's latest work: there the row follows the file.
 */
export const settleCalibration = async (
  database: ProductDatabase,
  { id, projectPath }: Pick<ProjectSnapshot, "id" | "projectPath">,
): Promise<void> => {
  const folder = await canonicalProjectFolder(projectPath)
  // From here on nothing waits, so that no save of this process can be half done.
  const version = findCurrentVersion(database, id)
  if (!version) return
  for (const directory of writtenDirectories(folder, version)) removeAbandoned(directory)
  settlePages(database, folder, version)
  settleDrafts(database, folder, version)
}

const writtenDirectories = (folder: string, { slides }: CalibrationVersion) => [
  pageFolder(folder),
  calibrationDirectory(folder, "blobs"),
  calibrationDirectory(folder, "drafts"),
  ...slides.map(({ slideId }) => join(folder, "revisions/slides", slideId)),
]

const settlePages = (database: ProductDatabase, folder: string, { projectId, slides }: CalibrationVersion) => {
  const sources = database.prepare("SELECT id, svg_source_path FROM slides WHERE project_id = ?").all(projectId)
  const sourceOf = new Map(sources.map((row) => [row["id"], row["svg_source_path"]]))
  for (const { slideId, contentDigest } of slides) {
    const source = sourceOf.get(slideId)
    if (typeof source === "string") settlePage(folder, source, contentDigest)
  }
}

const settlePage = (folder: string, source: string, wanted: string) => {
  const file = pageSource(folder, source)
  setAsideTooLarge(folder, file)
  const page = readSvgIfThere(file)
  const digest = page && sha256(page)
  if (digest) ensureBlob(folder, digest, page)
  if (digest !== wanted) replaceSvg(file, readBlob(folder, wanted))
}

const settleDrafts = (database: ProductDatabase, folder: string, version: CalibrationVersion) => {
  const unsettled = () =>
    listDrafts(database, version.projectId)
      .filter((draft) => isDraftOf(version, draft))
      .map((draft) => ({ draft, svg: readSvgIfThere(draftFile(folder, draft.slideId)) }))
      .filter(({ draft, svg }) => !svg || sha256(svg) !== draft.draftDigest)
  if (unsettled().length === 0) return
  // Another process may be about to store a row for its file: it is waited for, and nothing is left to do.
  transaction(database, () => {
    for (const { draft, svg } of unsettled()) {
      if (svg) putDraft(database, { ...draft, draftDigest: sha256(svg) })
      else removeDraft(database, draft.projectId, draft.slideId)
    }
  })
}
