/** A tool by which a model writes programs that call the tools of MCP servers. Without it, models call those one by one. */
import { Context, Effect, Layer } from "effect"
import type * as Agent from "../agent/Agent.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import type { Ruleset } from "../permission/PermissionRule.ts"

export interface Interface {
  /** The tools that such a program can call; nothing when the agent and the session may use none. */
  readonly describe: (input: {
    readonly agent: Agent.Info
    readonly permission: Ruleset
  }) => Effect.Effect<string | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/CodeMode") {}

export const layer = Layer.succeed(Service, { describe: () => Effect.undefined })

export const node = LayerNode.make({ service: Service, layer, deps: [] })
