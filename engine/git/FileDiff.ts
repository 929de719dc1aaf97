/** What became of one file between two states of a working tree. Leans on no service, so that records can hold it. */
import { Schema } from "effect"

export const FileChange = Schema.Literals(["added", "deleted", "modified"])
export type FileChange = typeof FileChange.Type

export const FileDiff = Schema.Struct({
  /** Relative to the root of the working tree. */
  file: Schema.String,
  /** A unified diff that holds the whole file, empty for a binary one. */
  patch: Schema.String,
  /** Lines. A binary file has none. */
  additions: Schema.Finite,
  deletions: Schema.Finite,
  status: FileChange,
}).annotate({ identifier: "SnapshotFileDiff" })
export type FileDiff = typeof FileDiff.Type
