/** Directories and repositories outside the project that agents of a location may read. */
import { Context, type Effect, Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import type * as State from "../../foundation/State.ts"

const { Boolean, Literal, String, Struct } = Schema

const shown = { description: optionalOmitted(String), hidden: optionalOmitted(Boolean) }

export const LocalSource = Struct({ type: Literal("local"), path: String, ...shown }).annotate({
  identifier: "Reference.LocalSource",
})
export const GitSource = Struct({
  type: Literal("git"),
  /** As the user wrote it. */
  repository: String,
  branch: optionalOmitted(String),
  ...shown,
}).annotate({ identifier: "Reference.GitSource" })
export const Source = Schema.Union([LocalSource, GitSource]).annotate({ identifier: "Reference.Source" })
export type Source = typeof Source.Type

export const Info = Struct({
  name: String,
  /** Of a repository, the place of its checkout, which may still be on its way. */
  path: String,
  ...shown,
  source: Source,
}).annotate({ identifier: "Reference.Info" })
export type Info = typeof Info.Type

export const Updated = Event.define({ type: "reference.updated", schema: {} })
export const Definitions = Event.inventory(Updated)

export interface ReferenceDraft {
  readonly add: (name: string, source: Source) => void
  readonly remove: (name: string) => void
  readonly list: () => ReadonlyArray<readonly [name: string, source: Source]>
}

export interface Interface extends Pick<
  State.State<ReadonlyMap<string, Source>, ReferenceDraft>,
  "transform" | "reload"
> {
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Reference") {}

export const use = serviceUse(Service)
