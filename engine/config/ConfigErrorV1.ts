/** What can be wrong with a configuration, each with the file or address at fault. */
import { Schema } from "effect"
import { NamedError } from "../foundation/error/NamedError.ts"

/** `path` holds the keys that lead to the offending value, the places in lists written as numbers. */
export const Issue = Schema.StructWithRest(
  Schema.Struct({ message: Schema.String, path: Schema.Array(Schema.String) }),
  [Schema.Record(Schema.String, Schema.Json)],
)
export type Issue = typeof Issue.Type

/** The text has syntax errors. */
export class JsonError extends NamedError.create("ConfigJsonError", {
  path: Schema.String,
  message: Schema.optionalKey(Schema.String),
}) {}

/** The text can be read, but says something that a configuration can't say. */
export class InvalidError extends NamedError.create("ConfigInvalidError", {
  path: Schema.String,
  issues: Schema.optionalKey(Schema.Array(Issue)),
  message: Schema.optionalKey(Schema.String),
}) {}

/** The YAML at the head of a markdown file can't be read. */
export class FrontmatterError extends NamedError.create("ConfigFrontmatterError", {
  path: Schema.String,
  message: Schema.String,
}) {}

/** A configuration directory is misspelt. */
export class DirectoryTypoError extends NamedError.create("ConfigDirectoryTypoError", {
  path: Schema.String,
  dir: Schema.String,
  suggestion: Schema.String,
}) {}

/** A server answered with a page for people: the user has to log in at `url` first. */
export class RemoteAuthError extends NamedError.create("ConfigRemoteAuthError", {
  url: Schema.String,
  remote: Schema.String,
}) {}
