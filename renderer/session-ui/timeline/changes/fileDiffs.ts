/*
 * Turns a reported change into the metadata that the diff view draws. A patch goes before the two
 * texts. If it shows the whole file, both texts are rebuilt and compared; otherwise the patch
 * itself is parsed, after getting a header if it has none. Results from patches are kept in a
 * small cache, while comparisons of given texts are made anew on each call.
 */
import { type FileDiffMetadata, parseDiffFromFile, parsePatchFiles } from "@pierre/diffs"
import type { VcsFileDiff } from "@vantelo/engine/client/operations"
import { completePatchContents, firstFileOf, isNamed } from "./completePatchContents.ts"

/** A changed file as the engine reports it: with a patch, or with its texts. */
export interface FileDiffInput extends VcsFileDiff {
  readonly before?: string | undefined
  readonly after?: string | undefined
}

type DiffSource = Pick<FileDiffInput, "file" | "patch" | "before" | "after">

export interface NormalizedDiff extends Pick<FileDiffInput, "file" | "additions" | "deletions" | "status"> {
  readonly fileDiff: FileDiffMetadata
}

const diffCacheLimit = 16

/** The least recently used first. */
const patchFileDiffCache = new Map<string, FileDiffMetadata>()

const compare = (file: string, before: string, after: string) =>
  parseDiffFromFile({ name: file, contents: before }, { name: file, contents: after })

/** The patch as the reader of patches wants it: with a header. */
const patchInput = (file: string, patch: string) => {
  const parsed = firstFileOf(patch)
  if (!parsed) return undefined
  if (isNamed(parsed)) return patch
  if (parsed.hunks.length === 0) return undefined
  // Bare hunks name no file, so the header is built from the path that came with them.
  return `Index: ${file}\n${"=".repeat(67)}\n--- ${file}\t\n+++ ${file}\t\n${patch}`
}

const readPatch = (file: string, patch: string): FileDiffMetadata => {
  const contents = completePatchContents(patch)
  if (contents) return compare(file, contents.before, contents.after)
  const input = patchInput(file, patch)
  // A patch that yields no file becomes an empty difference, so callers still get something to
  // draw.
  return (input ? parsePatchFiles(input)[0]?.files[0] : undefined) ?? compare(file, "", "")
}

const fileDiffFromPatch = (file: string, patch: string) => {
  // The path is part of the key because the result carries the file's name.
  const key = `${file}\0${patch}`
  const fileDiff = patchFileDiffCache.get(key) ?? readPatch(file, patch)
  // A Map keeps the order of insertion, and setting a present key doesn't move it. Deleting first
  // puts the entry last, as the most recently used; the 17th entry then pushes out the first.
  patchFileDiffCache.delete(key)
  patchFileDiffCache.set(key, fileDiff)
  const [oldest] = patchFileDiffCache.keys()
  if (patchFileDiffCache.size > diffCacheLimit && oldest !== undefined) patchFileDiffCache.delete(oldest)
  return fileDiff
}

/** What the diff view draws of a change. */
export const resolveFileDiff = ({ file, patch, before = "", after = "" }: DiffSource): FileDiffMetadata =>
  patch === undefined ? compare(file, before, after) : fileDiffFromPatch(file, patch)

export const normalize = (input: FileDiffInput): NormalizedDiff => {
  const { file, additions, deletions, status } = input
  return { file, additions, deletions, ...(status && { status }), fileDiff: resolveFileDiff(input) }
}
