import { rmSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import { slideRevisionPath } from "@vantelo/contracts/slideEditing"
import { flushFolder } from "../../files/flushFolder.ts"
import { canonicalProjectFolder } from "../../files/paths.ts"
import type { Replacement } from "../../files/replaceFile.ts"
import { sha256 } from "../../files/sha256.ts"
import type { OnFailure } from "../../storage/transaction.ts"
import {
  CALIBRATION_FOLDER,
  draftFile,
  draftPathOf,
  pageSource,
  prepareSvg,
  projectDirectory,
  readBlob,
  readDraftFile,
  readSvg,
  readSvgIfThere,
  replaceSvg,
  requireSlideId,
  requireSvg,
  writeBlob,
} from "./calibrationFiles.ts"
import { isDigest } from "./recordRules.ts"

export interface StoredContent {
  readonly digest: string
  /** Relative to the project folder. */
  readonly relativePath: string
}

/** A draft that is written and takes the earlier one's place when its row does. */
export interface PreparedDraft extends StoredContent, Disposable {
  readonly putInPlace: (onFailure: OnFailure) => void
}

export interface RevisionNumber {
  readonly slideId: string
  /** A number that no stored revision of the slide has. */
  readonly revisionVersion: number
}

interface RevisionTexts {
  readonly before: string
  readonly after: string
}

export interface DraftCheckpoint extends RevisionNumber {
  readonly projectPath: string
  /** The page that the draft replaces, relative to the project folder. */
  readonly sourcePath: string
  readonly expectedBaseDigest: string
  readonly draftDigest: string
}

export interface PageRestore {
  readonly sourcePath: string
  readonly expectedDigest: string
  readonly svg: string
}

interface DeckRestore {
  readonly projectPath: string
  readonly pages: readonly PageRestore[]
}

/** Pages that are written, and take their places all together when their version is stored. */
export interface PreparedPages extends Disposable {
  readonly putInPlace: () => void
}

/** The texts of the pages in a project's folder: those of all versions, the drafts, and the pages as they are exported. */
export class LocalCalibrationContentStore {
  async writeBlob(projectPath: string, expectedDigest: string, svg: string): Promise<StoredContent> {
    writeBlob(await canonicalProjectFolder(projectPath), expectedDigest, svg)
    return { digest: expectedDigest, relativePath: `${CALIBRATION_FOLDER}/blobs/${expectedDigest}.svg` }
  }

  async readBlob(projectPath: string, expectedDigest: string): Promise<string> {
    return readBlob(await canonicalProjectFolder(projectPath), expectedDigest)
  }

  async writeDraft(projectPath: string, slideId: string, svg: string): Promise<StoredContent> {
    using draft = await this.prepareDraft(projectPath, slideId, svg)
    draft.putInPlace(() => {})
    return { digest: draft.digest, relativePath: draft.relativePath }
  }

  async prepareDraft(projectPath: string, slideId: string, svg: string): Promise<PreparedDraft> {
    requireSlideId(slideId)
    requireSvg(svg)
    const file = draftFile(await canonicalProjectFolder(projectPath), slideId)
    const replacement = prepareSvg(file, svg)
    return {
      digest: sha256(svg),
      relativePath: draftPathOf(slideId),
      putInPlace(onFailure) {
        const previous = readSvgIfThere(file)
        replacement.putInPlace()
        onFailure(() => (previous === undefined ? rmSync(file, { force: true }) : replaceSvg(file, previous)))
        flushFolder(dirname(file))
      },
      [Symbol.dispose]: () => replacement[Symbol.dispose](),
    }
  }

  async readDraft(projectPath: string, slideId: string, expectedDigest: string): Promise<string> {
    requireSlideId(slideId)
    if (!isDigest(expectedDigest)) throw new Error("Calibration Draft digest is invalid")
    return readDraftFile(await canonicalProjectFolder(projectPath), slideId, expectedDigest)
  }

  /** Keeps both texts of a page as the files of a revision. */
  async writeRevision(projectPath: string, revision: RevisionNumber, texts: RevisionTexts) {
    const folder = await canonicalProjectFolder(projectPath)
    const { beforePath, afterPath, before, after } = revisionFiles(folder, revision)
    replaceUnlessSame(before, texts.before)
    replaceUnlessSame(after, texts.after)
    return { beforePath, afterPath }
  }

  /** Puts the draft in the page's place. Both texts stay as the files of a revision. */
  async checkpointDraft(checkpoint: DraftCheckpoint) {
    requireCheckpoint(checkpoint)
    const { slideId, expectedBaseDigest, draftDigest } = checkpoint
    const folder = await canonicalProjectFolder(checkpoint.projectPath)
    const source = pageSource(folder, checkpoint.sourcePath)
    const draft = readDraftFile(folder, slideId, draftDigest)
    const page = readSvg(source)
    const { beforePath, afterPath, before, after } = revisionFiles(folder, checkpoint)
    const pageDigest = sha256(page)
    if (pageDigest === expectedBaseDigest) {
      // The page last: finding the draft there tells that all is done.
      replaceUnlessSame(before, page)
      replaceUnlessSame(after, draft)
      replaceSvg(source, draft)
    } else if (pageDigest !== draftDigest) {
      throw new Error("Calibration checkpoint source changed unexpectedly")
    } else if (!holds(before, expectedBaseDigest) || !holds(after, draftDigest)) {
      throw new Error("Calibration checkpoint artifacts are incomplete")
    }
    return { beforePath, afterPath, beforeDigest: expectedBaseDigest, afterDigest: draftDigest }
  }

  async restorePage(projectPath: string, sourcePath: string, expectedDigest: string, svg: string): Promise<void> {
    await this.restoreVersion({ projectPath, pages: [{ sourcePath, expectedDigest, svg }] })
  }

  /** Replaces all pages that differ, or none. */
  async restoreVersion(restore: DeckRestore): Promise<void> {
    using pages = await this.preparePages(restore)
    pages.putInPlace()
  }

  /** Writes all pages that differ, so that a full disk changes nothing. */
  async preparePages({ projectPath, pages }: DeckRestore): Promise<PreparedPages> {
    for (const page of pages) requireRestorable(page)
    const folder = await canonicalProjectFolder(projectPath)
    const changes = pages
      .map(({ sourcePath, expectedDigest, svg }) => {
        const file = pageSource(folder, sourcePath)
        return { file, expectedDigest, svg, previous: readSvg(file) }
      })
      .filter(({ expectedDigest, previous }) => sha256(previous) !== expectedDigest)
    using written = new DisposableStack()
    const prepared = changes.map((change) => ({ ...change, page: written.use(prepareSvg(change.file, change.svg)) }))
    const kept = written.move()
    return { putInPlace: () => replaceAll(prepared), [Symbol.dispose]: () => kept.dispose() }
  }
}

interface PreparedPage {
  readonly file: string
  readonly previous: string
  readonly page: Replacement
}

const replaceAll = (pages: readonly PreparedPage[]): void => {
  const replaced: PreparedPage[] = []
  try {
    for (const each of pages) {
      each.page.putInPlace()
      replaced.push(each)
    }
    for (const directory of new Set(pages.map(({ file }) => dirname(file)))) flushFolder(directory)
  } catch (failure) {
    for (const { file, previous } of replaced.toReversed()) putBack(file, previous)
    throw failure
  }
}

const requireCheckpoint = ({ slideId, expectedBaseDigest, draftDigest, revisionVersion }: DraftCheckpoint) => {
  requireSlideId(slideId)
  if (!isDigest(expectedBaseDigest) || !isDigest(draftDigest)) {
    throw new Error("Calibration checkpoint digest is invalid")
  }
  if (!Number.isInteger(revisionVersion) || revisionVersion < 1 || revisionVersion > 9999) {
    throw new Error("Calibration checkpoint Revision version is invalid")
  }
}

const revisionFiles = (folder: string, { slideId, revisionVersion }: RevisionNumber) => {
  const beforePath = slideRevisionPath(slideId, revisionVersion, "before")
  const afterPath = slideRevisionPath(slideId, revisionVersion, "after")
  const directory = projectDirectory(folder, dirname(beforePath))
  return {
    beforePath,
    afterPath,
    before: join(directory, basename(beforePath)),
    after: join(directory, basename(afterPath)),
  }
}

const holds = (file: string, digest: string) => sha256(readSvgIfThere(file) ?? "") === digest

/** Another text under the number comes from a checkpoint that was interrupted. It is among the blobs as well. */
const replaceUnlessSame = (file: string, svg: string) => {
  if (readSvgIfThere(file) !== svg) replaceSvg(file, svg)
}

const requireRestorable = ({ expectedDigest, svg }: PageRestore) => {
  requireSvg(svg)
  if (!isDigest(expectedDigest) || sha256(svg) !== expectedDigest) {
    throw new Error("Calibration restore digest is invalid")
  }
}

const putBack = (file: string, svg: string) => {
  try {
    replaceSvg(file, svg)
  } catch {
    // The others still go back, and the next opening of the project tries this one again.
  }
}
