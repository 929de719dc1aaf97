/** Directories and repositories outside the project that agents may read. */
import { Schema } from "effect"
import { setting } from "./values.ts"

const shown = {
  description: setting(Schema.String, "What it holds; agents are told only of references with a description"),
  hidden: setting(Schema.Boolean, "Hide it from the @ autocomplete menu"),
}

const Directory = Schema.Struct({
  path: Schema.String.annotate({ description: "Absolute, ~/ or relative to the declaring file" }),
  ...shown,
})

const Repository = Schema.Struct({
  repository: Schema.String.annotate({ description: "Git URL, host and path, or owner/repo" }),
  branch: setting(Schema.String, "Branch to read"),
  ...shown,
})

/** A text names a directory when it begins with ".", "/" or "~", and a git repository otherwise. */
export const Entry = Schema.Union([Schema.String, Directory, Repository])

/** Alias to reference. */
export const Info = Schema.Record(Schema.String, Entry)
