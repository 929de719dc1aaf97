/** The prompts of a location that users call by name. */
import { Context, Effect, Layer, Schema, type Types } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { requireWhole } from "../../foundation/requireWhole.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as State from "../../foundation/State.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"

const { Boolean, String } = Schema

export const Info = Schema.Struct({
  name: String,
  /** The prompt, with places for arguments. */
  template: String,
  description: optionalOmitted(String),
  agent: optionalOmitted(String),
  model: optionalOmitted(ModelV2.Ref),
  /** Whether it runs in a session of its own. */
  subtask: optionalOmitted(Boolean),
}).annotate({ identifier: "CommandV2.Info" })
export type Info = typeof Info.Type

type MutableInfo = Types.DeepMutable<Info>

export interface CommandDraft {
  readonly list: () => ReadonlyArray<Info>
  readonly get: (name: string) => Info | undefined
  /** Begins with an empty template where there is none. */
  readonly update: (name: string, change: (command: MutableInfo) => void) => void
  readonly remove: (name: string) => void
}

type Commands = Map<string, MutableInfo>

export interface Interface extends Pick<State.State<Commands, CommandDraft>, "transform" | "reload"> {
  readonly get: (name: string) => Effect.Effect<Info | undefined>
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Command") {}

const isWhole = Schema.is(Info)

const draftOf = (commands: Commands): CommandDraft => ({
  list: () => [...commands.values()],
  get: (name) => commands.get(name),
  update: (name, change) => {
    const command = commands.get(name) ?? { name, template: "" }
    commands.set(name, command)
    change(command)
    command.name = name
    requireWhole(isWhole(command), `the command ${name}`)
  },
  remove: (name) => void commands.delete(name),
})

export const layer = Layer.sync(Service, () => {
  const state = State.create<Commands, CommandDraft>({ initial: () => new Map(), draft: draftOf })
  return Service.of({
    transform: state.transform,
    reload: state.reload,
    get: Effect.fn("CommandV2.get")((name) => Effect.sync(() => state.get().get(name))),
    list: Effect.fn("CommandV2.list")(() => Effect.sync(() => [...state.get().values()])),
  })
})

export const node = makeLocationNode({ service: Service, layer, deps: [] })

export const use = serviceUse(Service)
