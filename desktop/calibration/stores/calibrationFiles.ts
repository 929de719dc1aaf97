import { randomUUID } from "node:crypto"
import { lstatSync, mkdirSync, readFileSync, realpathSync, renameSync, rmSync, statSync } from "node:fs"
import { basename, dirname, isAbsolute, join, resolve } from "node:path"
import { abandonedIn } from "../../files/abandonedFiles.ts"
import { flushFolder } from "../../files/flushFolder.ts"
import { onceReleased } from "../../files/onceReleased.ts"
import { isInside, samePath } from "../../files/paths.ts"
import { prepareReplacement, type Replacement } from "../../files/replaceFile.ts"
import { sha256 } from "../../files/sha256.ts"
import { isDigest } from "./recordRules.ts"
import { DraftChanged } from "./SlideDraft.ts"

/**
 * The only ways in which calibration reads and writes files of a project. `folder` is a project folder's path without
 * links, from `canonicalProjectFolder`.
 *
 * Everything is synchronous: between a look at a file and its replacement nothing else of this process can happen. Of
 * the functions that resolve links only the native one agrees with `canonicalProjectFolder` about Windows' mapped drives.
 */

/** 10 MiB of UTF-8. */
export const MAX_SVG_BYTES = 10 * 2 ** 20

export const CALIBRATION_FOLDER = ".vantelo/calibration"

/** Makes the folder if it isn't there. Links may lead to another place in the parent, not out of it. */
const childDirectory = (parent: string, name: string): string => {
  if (!/^[\w.-]+$/.test(name)) throw new Error("Calibration directory name is invalid")
  const path = join(parent, name)
  if (!statSync(path, { throwIfNoEntry: false })) mkdirSync(path, { recursive: true })
  const directory = realpathSync.native(path)
  if (!isInside(parent, directory)) throw new Error("Calibration directory escapes its parent")
  if (!statSync(directory).isDirectory()) throw new Error("Calibration path is not a directory")
  return directory
}

/** A folder below the project's, such as `revisions/slides`, with each folder on the way checked. */
export const projectDirectory = (folder: string, path: string): string => path.split("/").reduce(childDirectory, folder)

export const calibrationDirectory = (folder: string, name: "blobs" | "drafts" | "commits"): string =>
  projectDirectory(folder, `${CALIBRATION_FOLDER}/${name}`)

export const requireSlideId = (slideId: string): void => {
  if (!/^[0-9a-f-]{36}$/.test(slideId)) throw new Error("Calibration Slide ID is invalid")
}

/** Relative to the project folder. */
export const draftPathOf = (slideId: string): string => `${CALIBRATION_FOLDER}/drafts/${slideId}.svg`

export const draftFile = (folder: string, slideId: string): string => {
  requireSlideId(slideId)
  return join(calibrationDirectory(folder, "drafts"), `${slideId}.svg`)
}

export const readDraftFile = (folder: string, slideId: string, digest: string): string => {
  const svg = readSvg(draftFile(folder, slideId))
  if (sha256(svg) !== digest) throw new DraftChanged("Calibration Draft content changed unexpectedly")
  return svg
}

export const pageFolder = (folder: string): string => realpathSync.native(join(folder, "svg_output"))

/** The file of a page, which lies directly in `svg_output` if it is there. */
export const pageSource = (folder: string, sourcePath: string): string => {
  if (isAbsolute(sourcePath) || sourcePath.includes("\\")) throw new Error("Calibration source path is invalid")
  const file = resolve(folder, sourcePath)
  if (!samePath(realpathSync.native(dirname(file)), pageFolder(folder))) {
    throw new Error("Calibration source path escapes its allowed directory")
  }
  if (lstatSync(file, { throwIfNoEntry: false })?.isFile() === false) {
    throw new Error("Calibration source must be a regular project file")
  }
  return file
}

export const requireSvg = (svg: string): void => {
  if (svg.trim() === "" || Buffer.byteLength(svg) > MAX_SVG_BYTES) throw new Error("Calibration SVG is invalid")
}

/** The text of a page, whichever it is. Links aren't followed. */
export const readSvg = (file: string): string => {
  const svg = readBounded(file).toString()
  requireSvg(svg)
  return svg
}

/** None also for an empty file, as a full disk leaves it. */
export const readSvgIfThere = (file: string): string | undefined => {
  const svg = lstatSync(file, { throwIfNoEntry: false }) && readBounded(file).toString()
  return svg?.trim() ? svg : undefined
}

const readBounded = (file: string): Buffer => {
  const stats = lstatSync(file)
  if (!stats.isFile()) throw new Error("Calibration SVG is invalid")
  if (stats.size > MAX_SVG_BYTES) throw new Error("Calibration SVG exceeds the size limit")
  return onceReleased(() => readFileSync(file))
}

/** The text of a page that has to be the one with this digest. */
const readSvgWith = (digest: string, file: string, changed: string): string => {
  const svg = readSvg(file)
  if (sha256(svg) !== digest) throw new Error(changed)
  return svg
}

/** Readers find the old text or the new one, whole, even after a power failure. */
export const replaceSvg = (file: string, svg: string): void => {
  using replacement = prepareSvg(file, svg)
  replacement.putInPlace()
  flushFolder(dirname(file))
}

/** The name tells which process writes the file, so that `removeAbandoned` can tell when nobody does any more. */
export const prepareSvg = (file: string, svg: string): Replacement =>
  prepareReplacement(file, svg, join(dirname(file), `.calibration-${process.pid}-${randomUUID()}.tmp`))

/** Removes what processes that died have left of their writing. */
export const removeAbandoned = (directory: string): void => {
  for (const file of abandonedIn(directory)) onceReleased(() => rmSync(file, { force: true }))
}

/** Blobs bear the digest of their text as name. They stay for ever, since versions and proposals refer to them. */
export const writeBlob = (folder: string, digest: string, svg: string): void => {
  requireSvg(svg)
  if (!isDigest(digest) || sha256(svg) !== digest) throw new Error("Calibration blob digest is invalid")
  writeOnce(blobFile(folder, digest), svg)
}

export const readBlob = (folder: string, digest: string): string => {
  if (!isDigest(digest)) throw new Error("Calibration blob digest is invalid")
  return readSvgWith(digest, blobFile(folder, digest), "Calibration blob content changed unexpectedly")
}

/** None that isn't there, or isn't whole. */
export const readBlobIfThere = (folder: string, digest: string): string | undefined => {
  try {
    return readBlob(folder, digest)
  } catch {
    return undefined
  }
}

/**
 * Writes the blob of a text unless it is there and whole, whatever has become of it. Its size tells: reading the blobs of a
 * whole deck each time would take too long.
 */
export const ensureBlob = (folder: string, digest: string, svg: string): void => {
  const file = blobFile(folder, digest)
  if (lstatSync(file, { throwIfNoEntry: false })?.size !== Buffer.byteLength(svg)) replaceSvg(file, svg)
}

/** No blob is as large as another program may have made a page, by putting a photograph into it. */
export const setAsideTooLarge = (folder: string, file: string): void => {
  if ((lstatSync(file, { throwIfNoEntry: false })?.size ?? 0) <= MAX_SVG_BYTES) return
  const kept = join(calibrationDirectory(folder, "blobs"), `${randomUUID()}-${basename(file)}`)
  onceReleased(() => renameSync(file, kept))
}

const blobFile = (folder: string, digest: string) => join(calibrationDirectory(folder, "blobs"), `${digest}.svg`)

const writeOnce = (file: string, svg: string): void => {
  const wanted = Buffer.from(svg)
  const stored = lstatSync(file, { throwIfNoEntry: false }) && readBounded(file)
  if (stored?.equals(wanted)) return
  // Only the beginning of the text is what a broken copy or a full disk leaves.
  if (stored && !stored.equals(wanted.subarray(0, stored.length))) {
    throw new Error("Immutable Calibration content conflicts with existing data")
  }
  replaceSvg(file, svg)
}
