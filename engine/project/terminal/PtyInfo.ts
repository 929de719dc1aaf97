/** A terminal as clients see it, what they may ask of it, and what it tells. */
import { Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { ascendingIdentifier } from "../../foundation/identifier/identifierSchema.ts"
import { NonNegativeInt, PositiveInt } from "../../foundation/wholeNumbers.ts"

const { Array, Literals, optional, Record, String, Struct } = Schema

export const ID = ascendingIdentifier("pty", "PtyID")
export type ID = typeof ID.Type

export const Info = Struct({
  id: ID,
  title: String,
  command: String,
  args: Array(String),
  cwd: String,
  status: Literals(["running", "exited"]),
  pid: NonNegativeInt,
  /** Set once the program has ended. */
  exitCode: optionalOmitted(NonNegativeInt),
}).annotate({ identifier: "Pty" })
export type Info = typeof Info.Type

export const CreateInput = Struct({
  /** By default the user's shell. */
  command: optional(String),
  args: optional(Array(String)),
  cwd: optional(String),
  title: optional(String),
  env: optional(Record(String, String)),
})
export type CreateInput = typeof CreateInput.Type

export const UpdateInput = Struct({
  title: optional(String),
  size: optional(Struct({ rows: PositiveInt, cols: PositiveInt })),
})
export type UpdateInput = typeof UpdateInput.Type

export const Created = Event.define({ type: "pty.created", schema: { info: Info } })
export const Updated = Event.define({ type: "pty.updated", schema: { info: Info } })
export const Exited = Event.define({ type: "pty.exited", schema: { id: ID, exitCode: NonNegativeInt } })
export const Deleted = Event.define({ type: "pty.deleted", schema: { id: ID } })
export const Definitions = Event.inventory(Created, Updated, Exited, Deleted)

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Pty.NotFoundError", { ptyID: ID }) {}
/** Nobody can follow a program that has ended. */
export class ExitedError extends Schema.TaggedError<ExitedError>()("Pty.ExitedError", { ptyID: ID }) {}
