/** A file that was read, in a form that models and clients can take. */
import { Schema } from "effect"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"

export const FileContent = Schema.Struct({
  /** The file's own address. */
  uri: Schema.String,
  name: optionalOmitted(Schema.String),
  content: Schema.String,
  /** Whether the content is the text, or the bytes. */
  encoding: Schema.Literals(["utf8", "base64"]),
  mime: Schema.String,
}).annotate({ identifier: "FileSystem.Content" })
export type FileContent = typeof FileContent.Type
