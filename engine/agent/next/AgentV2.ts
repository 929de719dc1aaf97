/**
 * The agents of a location, as its plugins lay them down. Who names no agent gets the default one:
 *
 *     const { id, info } = yield* agents.select(session.agent)
 */
import { Context, Effect, Layer, Schema, type Types } from "effect"
import * as ConfigAgentV1 from "../../config/document/ConfigAgentV1.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { AgentID } from "../../foundation/identifier/AgentID.ts"
import { requireWhole } from "../../foundation/requireWhole.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as State from "../../foundation/State.ts"
import { PositiveInt } from "../../foundation/wholeNumbers.ts"
import * as PermissionV2 from "../../permission/next/PermissionV2.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"

export const ID = AgentID
export type ID = AgentID

export const defaultID = ID.make("build")

export const Color = ConfigAgentV1.Color.annotate({ identifier: "Agent.Color" })

const info = Schema.Struct({
  id: ID,
  /** The agent's own. */
  model: optionalOmitted(ModelV2.Ref),
  /** What goes with each of its calls. */
  request: ProviderV2.Request,
  system: optionalOmitted(Schema.String),
  /** When to use it. */
  description: optionalOmitted(Schema.String),
  mode: ConfigAgentV1.Mode,
  hidden: Schema.Boolean,
  color: optionalOmitted(Color),
  /** The most model calls in one go. */
  steps: optionalOmitted(PositiveInt),
  permissions: PermissionV2.Ruleset,
}).annotate({ identifier: "AgentV2.Info" })
export type Info = typeof info.Type

export const Info = Object.assign(info, {
  empty: (id: ID): Info => ({ id, request: { headers: {}, body: {} }, mode: "all", hidden: false, permissions: [] }),
})

export interface Agents {
  readonly known: Map<ID, Types.DeepMutable<Info>>
  /** The one that the configuration names. */
  defaultID: ID | undefined
}

export interface AgentDraft {
  readonly list: () => ReadonlyArray<Info>
  readonly get: (id: ID) => Info | undefined
  /** Without an id, the default is nobody's choice again. */
  readonly default: (id?: ID) => void
  /** Begins with an empty agent where there is none. */
  readonly update: (id: ID, change: (agent: Types.DeepMutable<Info>) => void) => void
  readonly remove: (id: ID) => void
}

/** The agent may be gone, or never have been there. */
export interface Selection {
  readonly id: ID
  readonly info: Info | undefined
}

export interface Interface extends Pick<State.State<Agents, AgentDraft>, "transform" | "reload"> {
  readonly get: (id: ID) => Effect.Effect<Info | undefined>
  readonly default: () => Effect.Effect<Info | undefined>
  /** The named agent, whatever its mode, or the default one. */
  readonly resolve: (id?: ID) => Effect.Effect<Info | undefined>
  readonly select: (id?: ID) => Effect.Effect<Selection>
  readonly all: () => Effect.Effect<ReadonlyArray<Info>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Agent") {}

const isWhole = Schema.is(info)

const draftOf = (agents: Agents): AgentDraft => ({
  list: () => [...agents.known.values()],
  get: (id) => agents.known.get(id),
  default: (id) => {
    agents.defaultID = id
  },
  update: (id, change) => {
    const agent = agents.known.get(id) ?? (Info.empty(id) as Types.DeepMutable<Info>)
    agents.known.set(id, agent)
    change(agent)
    agent.id = id
    requireWhole(isWhole(agent), `the agent ${id}`)
  },
  remove: (id) => void agents.known.delete(id),
})

const isSelectable = (agent: Info | undefined): agent is Info =>
  agent !== undefined && agent.mode !== "subagent" && !agent.hidden

const defaultOf = ({ known, defaultID: configured = defaultID }: Agents): Info | undefined =>
  [known.get(configured), known.get(defaultID), ...known.values()].find(isSelectable)

export const layer = Layer.sync(Service, () => {
  const state = State.create<Agents, AgentDraft>({
    initial: () => ({ known: new Map(), defaultID: undefined }),
    draft: draftOf,
  })
  const find = (id?: ID) => (id === undefined ? defaultOf(state.get()) : state.get().known.get(id))
  return Service.of({
    transform: state.transform,
    reload: state.reload,
    get: Effect.fn("AgentV2.get")((id) => Effect.sync(() => find(id))),
    default: Effect.fn("AgentV2.default")(() => Effect.sync(() => find())),
    resolve: Effect.fn("AgentV2.resolve")((id) => Effect.sync(() => find(id))),
    select: Effect.fn("AgentV2.select")((id) =>
      Effect.sync(() => {
        const found = find(id)
        return { id: id ?? found?.id ?? defaultID, info: found }
      }),
    ),
    all: Effect.fn("AgentV2.all")(() => Effect.sync(() => [...state.get().known.values()])),
  })
})

export const node = makeLocationNode({ service: Service, layer, deps: [] })

export const use = serviceUse(Service)
