/** How far a tool call has come. Its part is written anew at each step. */
import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { NonNegativeInt } from "../../foundation/wholeNumbers.ts"
import { FilePart } from "./FilePart.ts"

const { String } = Schema

const anything = Schema.Record(String, Schema.Unknown)

/** The model has begun to write the call. */
export const ToolStatePending = Schema.Struct({
  status: Schema.Literal("pending"),
  input: anything,
  /** The arguments as the model wrote them. */
  raw: String,
}).annotate({ identifier: "ToolStatePending" })
export type ToolStatePending = typeof ToolStatePending.Type

export const ToolStateRunning = Schema.Struct({
  status: Schema.Literal("running"),
  input: anything,
  title: optionalOmitted(String),
  metadata: optionalOmitted(anything),
  time: Schema.Struct({ start: NonNegativeInt }),
}).annotate({ identifier: "ToolStateRunning" })
export type ToolStateRunning = typeof ToolStateRunning.Type

export const ToolStateCompleted = Schema.Struct({
  status: Schema.Literal("completed"),
  input: anything,
  output: String,
  title: String,
  metadata: anything,
  time: Schema.Struct({
    start: NonNegativeInt,
    end: NonNegativeInt,
    /** Since then the model no longer sees the output. */
    compacted: optionalOmitted(NonNegativeInt),
  }),
  attachments: optionalOmitted(Schema.Array(FilePart)),
}).annotate({ identifier: "ToolStateCompleted" })
export type ToolStateCompleted = typeof ToolStateCompleted.Type

export const ToolStateError = Schema.Struct({
  status: Schema.Literal("error"),
  input: anything,
  error: String,
  metadata: optionalOmitted(anything),
  time: Schema.Struct({ start: NonNegativeInt, end: NonNegativeInt }),
}).annotate({ identifier: "ToolStateError" })
export type ToolStateError = typeof ToolStateError.Type

export const ToolState = Schema.Union([
  ToolStatePending,
  ToolStateRunning,
  ToolStateCompleted,
  ToolStateError,
]).annotate({ identifier: "ToolState" })
export type ToolState = typeof ToolState.Type
