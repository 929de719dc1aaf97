/** A file that belongs to a message, and where the prompt speaks of it. */
import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { NonNegativeInt } from "../../foundation/wholeNumbers.ts"
import { inMessage, whenSubmitted } from "./inMessage.ts"

const { String } = Schema

/** A stretch of the prompt. */
export const FilePartSourceText = Schema.Struct({
  value: String,
  start: Schema.Finite,
  end: Schema.Finite,
}).annotate({ identifier: "FilePartSourceText" })
export type FilePartSourceText = typeof FilePartSourceText.Type

const Position = Schema.Struct({ line: NonNegativeInt, character: NonNegativeInt })

export const Range = Schema.Struct({ start: Position, end: Position }).annotate({ identifier: "Range" })
export type Range = typeof Range.Type

export const FileSource = Schema.Struct({
  text: FilePartSourceText,
  type: Schema.Literal("file"),
  path: String,
}).annotate({ identifier: "FileSource" })
export type FileSource = typeof FileSource.Type

export const SymbolSource = Schema.Struct({
  text: FilePartSourceText,
  type: Schema.Literal("symbol"),
  path: String,
  range: Range,
  name: String,
  /** As language servers number them. */
  kind: NonNegativeInt,
}).annotate({ identifier: "SymbolSource" })
export type SymbolSource = typeof SymbolSource.Type

export const ResourceSource = Schema.Struct({
  text: FilePartSourceText,
  type: Schema.Literal("resource"),
  clientName: String,
  uri: String,
}).annotate({ identifier: "ResourceSource" })
export type ResourceSource = typeof ResourceSource.Type

export const FilePartSource = Schema.Union([FileSource, SymbolSource, ResourceSource]).annotate({
  identifier: "FilePartSource",
})
export type FilePartSource = typeof FilePartSource.Type

const file = {
  type: Schema.Literal("file"),
  mime: String,
  filename: optionalOmitted(String),
  url: String,
  source: optionalOmitted(FilePartSource),
}

export const FilePart = Schema.Struct({ ...inMessage, ...file }).annotate({ identifier: "FilePart" })
export type FilePart = typeof FilePart.Type

export const FilePartInput = Schema.Struct({ ...whenSubmitted, ...file }).annotate({ identifier: "FilePartInput" })
export type FilePartInput = typeof FilePartInput.Type
