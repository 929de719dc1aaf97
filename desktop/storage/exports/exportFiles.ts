import { randomUUID } from "node:crypto"
import { closeSync, fsync, lstatSync, mkdirSync, openSync, renameSync, rmSync } from "node:fs"
import { basename, join } from "node:path"
import { promisify } from "node:util"
import { exportArtifactResultSchema, exportVersionPaths, type ExportVersion } from "@vantelo/contracts/export"
import { flushFolder } from "../../files/flushFolder.ts"
import { onceReleased } from "../../files/onceReleased.ts"
import type { OnFailure } from "../transaction.ts"

/**
 * An export is a deck and a report on it. The runtime writes both to the staging directory, and saving the version
 * publishes them under its number. A crash in between can leave published files that no row knows: the next export
 * moves these orphans back to staging.
 */

/** The files' places, relative to the project folder. */
export interface ExportArtifact {
  readonly pptxPath: string
  readonly reportPath: string
}

const STAGING = ".workflow-staging"
const ORPHANS = `${STAGING}/export-orphans`
const { stagedPptxPath, stagedReportPath } = exportArtifactResultSchema.shape

/** Fails unless both files lie in the staging directory, the deck in the recorded size. */
export const requireStaged = (
  folder: string,
  { fileSize }: ExportVersion,
  staged: ExportArtifact | undefined,
): ExportArtifact => {
  if (
    !staged ||
    !stagedPptxPath.safeParse(staged.pptxPath).success ||
    !stagedReportPath.safeParse(staged.reportPath).success
  ) {
    throw new Error("Export Version requires bounded staged artifacts")
  }
  if (!isDirectory(join(folder, STAGING)) || !isComplete(folder, staged, fileSize)) {
    throw new Error("Staged export artifacts do not match the version record")
  }
  return staged
}

/** Makes the files' content last through a power failure, which may take a while. */
export const flushArtifact = async (folder: string, { pptxPath, reportPath }: ExportArtifact): Promise<void> => {
  for (const path of [pptxPath, reportPath]) {
    const file = onceReleased(() => openSync(join(folder, path), "r+"))
    await promisify(fsync)(file).finally(() => closeSync(file))
  }
}

export const removeStaged = (folder: string, { pptxPath, reportPath }: ExportArtifact): void => {
  for (const path of [pptxPath, reportPath]) onceReleased(() => rmSync(join(folder, path)))
}

export const publishStaged = (
  folder: string,
  version: ExportVersion,
  staged: ExportArtifact,
  onFailure: OnFailure,
): void => {
  for (const directory of ["exports", "validation"]) {
    if (!isDirectory(join(folder, directory))) throw new Error("Export artifacts escape the project directories")
  }
  moveFile(join(folder, staged.pptxPath), join(folder, version.pptxPath), onFailure)
  moveFile(join(folder, staged.reportPath), join(folder, version.reportPath), onFailure)
  // They may have changed since they were checked, while we waited for the lock.
  if (!isComplete(folder, version, version.fileSize)) {
    throw new Error("Export artifacts do not match the version record")
  }
  flushFolder(join(folder, "exports"))
  flushFolder(join(folder, "validation"))
}

/** Clears the places of a version that has no row yet. */
export const moveOrphansAside = (folder: string, version: number, onFailure: OnFailure): void => {
  for (const directory of ["exports", "validation"]) requireDirectory(folder, directory)
  const { pptxPath, reportPath } = exportVersionPaths(version)
  const orphanName = `${ORPHANS}/export-${basename(pptxPath, ".pptx")}-${randomUUID()}`
  const moves = [
    { from: join(folder, pptxPath), to: join(folder, `${orphanName}.pptx`) },
    { from: join(folder, reportPath), to: join(folder, `${orphanName}.report.json`) },
  ].filter(({ from }) => lstatSync(from, { throwIfNoEntry: false }))
  if (moves.length === 0) return
  mkdirSync(join(folder, STAGING), { recursive: true })
  requireDirectory(folder, STAGING)
  mkdirSync(join(folder, ORPHANS), { recursive: true })
  if (!isDirectory(join(folder, ORPHANS))) throw new Error("Export orphan directory escapes staging")
  for (const { from, to } of moves) moveFile(from, to, onFailure)
}

const requireDirectory = (folder: string, name: string) => {
  if (!isDirectory(join(folder, name))) throw new Error(`Export ${name} directory escapes the Project`)
}

// A link is neither a directory nor a file here: what it leads to may lie outside the project.
const isDirectory = (path: string) => lstatSync(path).isDirectory()

const isComplete = (folder: string, { pptxPath, reportPath }: ExportArtifact, fileSize: number) => {
  const deck = lstatSync(join(folder, pptxPath))
  return deck.isFile() && deck.size === fileSize && lstatSync(join(folder, reportPath)).isFile()
}

const moveFile = (from: string, to: string, onFailure: OnFailure) => {
  onceReleased(() => renameSync(from, to))
  onFailure(() => {
    try {
      onceReleased(() => renameSync(to, from))
    } catch {
      // It stays where it is: a published file without a row is an orphan, which the next export moves aside.
    }
  })
}
