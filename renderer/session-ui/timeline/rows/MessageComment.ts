/*
 * Finds the user's comment on a file in a synthetic text part. The part's metadata is tried first,
 * and the sentence written for the model is parsed if that holds no valid record. Both ways lead
 * to the same record, which is then cut down to path, text and lines.
 */
import type { Part } from "@vantelo/engine/client/operations"

/** What the user has said about lines of a file. */
export interface MessageComment {
  readonly path: string
  readonly comment: string
  readonly selection?: { readonly startLine: number; readonly endLine: number }
}

interface Selection {
  readonly startLine: number
  readonly startChar: number
  readonly endLine: number
  readonly endChar: number
}

interface CommentRecord {
  readonly path: string
  readonly comment: string
  readonly selection?: Selection
  readonly preview?: string
  readonly origin?: "review" | "file"
}

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === "object" && value !== null

/**
 * A blank string must become NaN by hand, since Number would make it 0, a valid position.
 */
const toNumber = (value: unknown) => {
  if (typeof value === "number") return value
  return typeof value === "string" && value.trim() !== "" ? Number(value) : NaN
}

const readSelection = (value: unknown): Selection | undefined => {
  if (!isRecord(value)) return undefined
  const selection = {
    startLine: toNumber(value["startLine"]),
    startChar: toNumber(value["startChar"]),
    endLine: toNumber(value["endLine"]),
    endChar: toNumber(value["endChar"]),
  }
  // One unusable position drops the whole selection, but the comment itself is kept.
  return Object.values(selection).every(Number.isFinite) ? selection : undefined
}

/** The comment that came with a part as a record. */
export const readCommentMetadata = (value: unknown): CommentRecord | undefined => {
  const record = isRecord(value) ? value["tessaretComment"] : undefined
  if (!isRecord(record)) return undefined
  const { path, comment, preview, origin } = record
  if (typeof path !== "string" || typeof comment !== "string") return undefined
  const selection = readSelection(record["selection"])
  return {
    path,
    comment,
    ...(selection && { selection }),
    ...(typeof preview === "string" && { preview }),
    ...((origin === "review" || origin === "file") && { origin }),
  }
}

/**
 * The path ends at the first colon followed by a space. With the s flag the comment may run over
 * several lines.
 */
const note =
  /^The user made the following comment regarding (?:this file|line (\d+)|lines (\d+) through (\d+)) of (.*?): (.+)$/s

/** The comment that a part's text states for the model. */
export const parseCommentNote = (text: string): CommentRecord | undefined => {
  const [, line, from = line, through = line, path = "", comment = ""] = note.exec(text) ?? []
  // The s flag lets the path match across line breaks too, so such a match is refused here.
  if (!comment || path.includes("\n")) return undefined
  if (from === undefined) return { path, comment }
  // The sentence names no characters, so both are set to 0.
  const selection = { startLine: Number(from), startChar: 0, endLine: Number(through), endChar: 0 }
  return { path, comment, selection }
}

export const MessageComment = {
  fromPart: (part: Part): MessageComment | undefined => {
    // A text that the user typed isn't synthetic and is not searched, even if it reads like such a
    // sentence.
    if (part.type !== "text" || !part.synthetic) return undefined
    const found = readCommentMetadata(part.metadata) ?? parseCommentNote(part.text)
    if (!found) return undefined
    const { path, comment, selection } = found
    if (!selection) return { path, comment }
    return { path, comment, selection: { startLine: selection.startLine, endLine: selection.endLine } }
  },
}
