/*
 * Checks the untyped report of the patch tool and turns each usable entry into a PatchFile with a
 * diff ready to draw. Each field is tested for its type before use, and an entry that lacks
 * something essential yields an empty list, which flatMap drops without losing the others.
 */
import { type NormalizedDiff, normalize } from "./fileDiffs.ts"

const statuses = { add: "added", update: "modified", delete: "deleted", move: "modified" } as const

export type PatchKind = keyof typeof statuses

/** A file that the patch tool has changed. */
export interface PatchFile {
  readonly filePath: string
  /** For the user. */
  readonly relativePath: string
  readonly type: PatchKind
  readonly additions: number
  readonly deletions: number
  /** Where it is now, if it was moved. */
  readonly movePath?: string
  readonly view: NormalizedDiff
}

/**
 * Only own keys count, so an inherited name such as "toString" is no kind.
 */
const isKind = (value: unknown): value is PatchKind => typeof value === "string" && Object.hasOwn(statuses, value)

const text = (value: unknown) => (typeof value === "string" ? value : undefined)
const count = (value: unknown) => (typeof value === "number" ? value : 0)

const patchFile = (raw: unknown): readonly PatchFile[] => {
  if (typeof raw !== "object" || raw === null) return []
  const fields = raw as Readonly<Record<string, unknown>>
  const { type } = fields
  const filePath = text(fields["filePath"])
  // Without a relative path the full one is shown.
  const relativePath = text(fields["relativePath"]) ?? filePath
  const patch = text(fields["patch"]) ?? text(fields["diff"])
  const before = text(fields["before"])
  const after = text(fields["after"])
  if (!isKind(type) || !filePath || !relativePath) return []
  // An empty text still counts as a text, since a new file has nothing before it; only undefined
  // means that none was given.
  if (!patch && before === undefined && after === undefined) return []

  const additions = count(fields["additions"])
  const deletions = count(fields["deletions"])
  const movePath = text(fields["movePath"])
  // A move is reported as "modified", and its new place is kept in movePath.
  const changes = { file: relativePath, additions, deletions, status: statuses[type], before, after }
  const view = normalize({ ...changes, ...(patch !== undefined && { patch }) })
  return [{ filePath, relativePath, type, additions, deletions, ...(movePath !== undefined && { movePath }), view }]
}

/** The files in the report of the patch tool, without those that can't be used. */
export const patchFiles = (raw: unknown): readonly PatchFile[] => (Array.isArray(raw) ? raw.flatMap(patchFile) : [])
