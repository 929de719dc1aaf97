/** Agents: the profiles under which a turn runs. */
import { Context, type Effect, Schema } from "effect"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import { unbound } from "../foundation/service/LayerNode.ts"
import { tags } from "../foundation/service/Node.ts"
import { Ruleset } from "../permission/PermissionRule.ts"
import * as ModelV2 from "../provider/ModelV2.ts"
import * as ProviderV2 from "../provider/ProviderV2.ts"

const { Boolean, Finite, String } = Schema

export const Info = Schema.Struct({
  name: String,
  /** When to use it. */
  description: optionalOmitted(String),
  /** A subagent is only started by another agent, a primary one by the user. */
  mode: Schema.Literals(["subagent", "primary", "all"]),
  /** Comes with the engine. */
  native: optionalOmitted(Boolean),
  /** Neither chosen by default nor offered. */
  hidden: optionalOmitted(Boolean),
  topP: optionalOmitted(Finite),
  temperature: optionalOmitted(Finite),
  color: optionalOmitted(String),
  permission: Ruleset,
  model: optionalOmitted(Schema.Struct({ modelID: ModelV2.ID, providerID: ProviderV2.ID })),
  variant: optionalOmitted(String),
  /** Takes the place of the model's own system prompt. */
  prompt: optionalOmitted(String),
  /** For the provider. */
  options: Schema.Record(String, Schema.Unknown),
  /** After so many steps, the agent has to answer. */
  steps: optionalOmitted(Finite),
}).annotate({ identifier: "Agent" })
export type Info = typeof Info.Type

export interface Interface {
  readonly get: (name: string) => Effect.Effect<Info | undefined>
  /** The default agent first, then by name. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
  readonly defaultInfo: () => Effect.Effect<Info>
  readonly defaultAgent: () => Effect.Effect<string>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Agent") {}

export const node = unbound(Service, tags.values.global)
