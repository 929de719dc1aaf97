/** What a model is told beside the conversation: where it works, and what it can use there. */
import { Context, Effect, Layer } from "effect"
import type * as Agent from "../../agent/Agent.ts"
import * as References from "../../agent/References.ts"
import * as Skill from "../../file/skill/Skill.ts"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as MCP from "../../mcp/MCP.ts"
import { disabled, merge, type Ruleset } from "../../permission/PermissionRule.ts"
import type { Model } from "../../provider/ProviderV1.ts"
import { environmentText } from "./environmentText.ts"
import { referencesText } from "./referencesText.ts"
import { serversText } from "./serversText.ts"

export { provider } from "../../prompt/prompts.ts"

export interface Interface {
  /** The surroundings as they are at this moment, and the directories that the project refers to. */
  readonly environment: (model: Model) => Effect.Effect<ReadonlyArray<string>>
  /**
   * Undefined if the agent may not use the skill tool. An agent that may use it but has no skills
   * still gets a text.
   */
  readonly skills: (agent: Agent.Info) => Effect.Effect<string | undefined>
  /** What connected servers say about themselves. The permission is the session's own. */
  readonly mcp: (agent: Agent.Info, permission?: Ruleset) => Effect.Effect<string | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SystemPrompt") {}

const aboutSkills = `Skills provide specialized instructions and workflows for specific tasks.
Use the skill tool to load a skill when a task matches its description.`

/**
 * The three services are taken once, while the layer is built. Their lists are asked for in each
 * call, so no text is kept between calls.
 */
export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const references = yield* References.Service
    const skills = yield* Skill.Service
    const servers = yield* MCP.Service

    return Service.of({
      environment: Effect.fn("SystemPrompt.environment")(function* (model) {
        // Read within the call and not while the layer is built, so that the directories are those
        // of the instance in which the caller runs.
        const surroundings = environmentText(model, yield* InstanceState.context)
        const known = referencesText(yield* references.list())
        // The surroundings come first in either case. The second text is left out, not empty, if
        // no reference has a description.
        return known === undefined ? [surroundings] : [surroundings, known]
      }),
      skills: Effect.fn("SystemPrompt.skills")(function* (agent) {
        // Decided before the list is asked for, so a denied agent costs no look at the skills.
        if (disabled(["skill"], agent.permission).has("skill")) return undefined
        return `${aboutSkills}\n${Skill.fmt(yield* skills.available(agent), { verbose: true })}`
      }),
      mcp: Effect.fn("SystemPrompt.mcp")(function* (agent, permission = []) {
        // The agent's rules come first, then the session's. The same merged rules go to the server
        // list and to the filter on its result, so both judge by the same permission.
        const rules = merge(agent.permission, permission)
        return serversText(yield* servers.instructions(rules), rules)
      }),
    })
  }),
)

/**
 * These are the services that the layer takes above. One that is added there has to be added here
 * too.
 */
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [References.node, Skill.node, MCP.node],
})

export const use = serviceUse(Service)
