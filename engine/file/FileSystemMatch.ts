/** What searches of a folder are asked, and what they give: files, and lines in them. */
import { Schema } from "effect"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import { NonNegativeInt, PositiveInt } from "../foundation/wholeNumbers.ts"

export const Entry = Schema.Struct({
  /** Relative to the folder that was searched, with forward slashes. */
  path: Schema.String,
  type: Schema.Literals(["file", "directory"]),
}).annotate({ identifier: "FileSystem.Entry" })
export type Entry = typeof Entry.Type

/** Where in the line, in bytes. */
export const Submatch = Schema.Struct({
  text: Schema.String,
  start: NonNegativeInt,
  end: NonNegativeInt,
}).annotate({ identifier: "FileSystem.Submatch" })
export type Submatch = typeof Submatch.Type

export const Match = Schema.Struct({
  entry: Entry,
  line: PositiveInt,
  /** Of the line's first byte in the file. */
  offset: NonNegativeInt,
  /** The line, or the beginning of a long one. */
  text: Schema.String,
  submatches: Schema.Array(Submatch),
}).annotate({ identifier: "FileSystem.Match" })
export type Match = typeof Match.Type

/** Without a limit, a search gives all there is. */
const limit = optionalOmitted(PositiveInt)
/** The folder to search, relative to the location; the location itself by default. */
const path = optionalOmitted(Schema.String)

export const FindInput = Schema.Struct({
  /** Some letters of the path, as somebody types them. */
  query: Schema.String,
  /** Both by default. */
  type: optionalOmitted(Schema.Literals(["file", "directory"])),
  limit,
}).annotate({ identifier: "FileSystem.FindInput" })
export type FindInput = typeof FindInput.Type

export const GlobInput = Schema.Struct({ pattern: Schema.String, path, limit }).annotate({
  identifier: "FileSystem.GlobInput",
})
export type GlobInput = typeof GlobInput.Type

export const GrepInput = Schema.Struct({
  /** A regular expression. */
  pattern: Schema.String,
  path,
  /** Which files are searched, as a glob. */
  include: optionalOmitted(Schema.String),
  limit,
}).annotate({ identifier: "FileSystem.GrepInput" })
export type GrepInput = typeof GrepInput.Type
