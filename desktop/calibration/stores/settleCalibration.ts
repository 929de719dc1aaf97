import { randomUUID } from "node:crypto"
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
  readBlobIfThere,
  readSvgIfThere,
  removeAbandoned,
  replaceSvg,
  setAsideTooLarge,
} from "./calibrationFiles.ts"
import {
  addVersion,
  type CalibrationVersion,
  findCurrentVersion,
  manifestDigestOf,
  type NewCalibrationVersion,
  type VersionPage,
} from "./CalibrationVersion.ts"
import { isDraftOf, listDrafts, moveOtherDrafts, putDraft, removeDraft, type SlideDraft } from "./SlideDraft.ts"

/**
 * A process that dies while it saves a draft, makes a checkpoint or restores a version leaves files that are newer than
 * their rows. This brings both together again, before a project's calibration is read. Projects without one stay as they
 * are.
 *
 * Pages follow their version. What stood in their place stays among the blobs, also if another program has written it.
 * Drafts are the user's latest work: there the row follows the file. In a folder that comes from an older backup the texts
 * of the version are gone: its pages become a version of their own.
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
  const slides = settlePages(database, folder, version)
  const isOlder = manifestDigestOf(slides) !== version.manifestDigest
  settleDrafts(database, folder, isOlder ? versionOfFolder(database, version, slides) : version)
}

const writtenDirectories = (folder: string, { slides }: CalibrationVersion) => [
  pageFolder(folder),
  calibrationDirectory(folder, "blobs"),
  calibrationDirectory(folder, "drafts"),
  ...slides.map(({ slideId }) => join(folder, "revisions/slides", slideId)),
]

/** The pages as they stand then. */
const settlePages = (database: ProductDatabase, folder: string, { projectId, slides }: CalibrationVersion) => {
  const sources = database.prepare("SELECT id, svg_source_path FROM slides WHERE project_id = ?").all(projectId)
  const sourceOf = new Map(sources.map((row) => [row["id"], row["svg_source_path"]]))
  return slides.map((page): VersionPage => {
    const source = sourceOf.get(page.slideId)
    return typeof source === "string"
      ? { ...page, contentDigest: settlePage(folder, source, page.contentDigest) }
      : page
  })
}

const settlePage = (folder: string, source: string, wanted: string): string => {
  const file = pageSource(folder, source)
  setAsideTooLarge(folder, file)
  const page = readSvgIfThere(file)
  const digest = page && sha256(page)
  if (digest) ensureBlob(folder, digest, page)
  if (digest === wanted) return wanted
  const stored = readBlobIfThere(folder, wanted)
  if (digest && !stored) return digest
  replaceSvg(file, stored ?? readBlob(folder, wanted))
  return wanted
}

const versionOfFolder = (
  database: ProductDatabase,
  { id: baseVersionId, projectId }: CalibrationVersion,
  slides: readonly VersionPage[],
) => {
  const version: NewCalibrationVersion = {
    id: randomUUID(),
    projectId,
    source: "RESTORE",
    baseVersionId,
    intent: "restore:folder",
    manifestDigest: manifestDigestOf(slides),
    slides,
    createdAt: new Date().toISOString(),
  }
  return transaction(database, () => {
    const added = addVersion(database, version)
    moveOtherDrafts(database, version)
    return added
  })
}

/** A draft by the agent is among the blobs as well. One by hand isn't stored anywhere else. */
const restoreDraftFile = (folder: string, { slideId, draftDigest }: SlideDraft) => {
  const file = draftFile(folder, slideId)
  const svg = readSvgIfThere(file) ? undefined : readBlobIfThere(folder, draftDigest)
  // A failure has to be heard: without its file the row would be taken for a draft that was given up.
  if (svg) replaceSvg(file, svg)
}

const settleDrafts = (database: ProductDatabase, folder: string, version: CalibrationVersion) => {
  for (const draft of listDrafts(database, version.projectId)) restoreDraftFile(folder, draft)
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
