/** The skills of a location, from the sources that its plugins name. */
import { Context, type Effect, Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import type * as State from "../../foundation/State.ts"

const { Boolean, Literal, String, Struct } = Schema

export const Info = Struct({
  name: String,
  /** When to use it. */
  description: optionalOmitted(String),
  /** Whether users call it like a command. */
  slash: optionalOmitted(Boolean),
  /** The path of its file. */
  location: String,
  /** What it teaches. */
  content: String,
}).annotate({ identifier: "SkillV2.Info" })
export type Info = typeof Info.Type

export const DirectorySource = Struct({ type: Literal("directory"), path: String }).annotate({
  identifier: "SkillV2.DirectorySource",
})
/** The address of an index. */
export const UrlSource = Struct({ type: Literal("url"), url: String }).annotate({ identifier: "SkillV2.UrlSource" })
export const EmbeddedSource = Struct({ type: Literal("embedded"), skill: Info }).annotate({
  identifier: "SkillV2.EmbeddedSource",
})
export const Source = Schema.Union([DirectorySource, UrlSource, EmbeddedSource]).annotate({
  identifier: "SkillV2.Source",
})
export type Source = typeof Source.Type

export interface SkillDraft {
  /** A source that is there already stays where it is. */
  readonly source: (source: Source) => void
  readonly list: () => ReadonlyArray<Source>
}

export interface Interface extends Pick<State.State<ReadonlyArray<Source>, SkillDraft>, "transform" | "reload"> {
  readonly sources: () => Effect.Effect<ReadonlyArray<Source>>
  /** Each name once. Later sources win. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Skill") {}

export const use = serviceUse(Service)
