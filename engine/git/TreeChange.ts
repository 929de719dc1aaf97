import { Schema } from "effect"
import { FileChange } from "./FileDiff.ts"

/** What became of one file between two trees. */
export const TreeChange = Schema.Struct({
  /** Relative to the root of the working tree. */
  path: Schema.String,
  status: FileChange,
  /** Lines. A binary file has none. */
  additions: Schema.Finite,
  deletions: Schema.Finite,
  /** A unified diff, empty for a binary file. */
  patch: Schema.String,
}).annotate({ identifier: "Git.TreeChange" })
export type TreeChange = typeof TreeChange.Type
