/**
 * The commands of a directory: prompts with a name. They are gathered when the first one is asked for, and stay as they were
 * then until the directory's instance is disposed.
 */
import { dirname, join } from "node:path"
import { Context, Effect, Layer, Schema, Struct } from "effect"
import * as Config from "../../config/Config.ts"
import type { MergedConfig } from "../../config/MergedConfig.ts"
import * as Skill from "../../file/skill/Skill.ts"
import * as Global from "../../foundation/environment/Global.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import type { InstanceContext } from "../../foundation/instance/InstanceRef.ts"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import { projectRoot } from "../../foundation/instance/projectRoot.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as MCP from "../../mcp/MCP.ts"
import * as Prompt from "../../prompt/prompts.ts"
import { hints } from "./CommandArguments.ts"

export * as Event from "./commandEvent.ts"
export { hints } from "./CommandArguments.ts"

const { String } = Schema

export const Info = Schema.Struct({
  name: String,
  description: optionalOmitted(String),
  /** Runs the command. */
  agent: optionalOmitted(String),
  /** "provider/model" */
  model: optionalOmitted(String),
  source: Schema.Literals(["command", "mcp", "skill"]),
  template: String,
  subtask: optionalOmitted(Schema.Boolean),
  /** The places for arguments in the template. */
  hints: Schema.Array(String),
}).annotate({ identifier: "Command" })
export type Info = typeof Info.Type

export const Default = { INIT: "init", REVIEW: "review" } as const

export interface Command extends Omit<Info, "template"> {
  /** Servers are asked for it each time. */
  readonly template: Effect.Effect<string>
  /** The user wrote the template or put it there, so it may run commands and name files. */
  readonly isOwn: boolean
}

export interface Interface {
  readonly get: (name: string) => Effect.Effect<Command | undefined>
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Command") {}

const builtIn = (instance: InstanceContext): ReadonlyArray<Command> => {
  const templateOf = (prompt: string) => ({
    source: "command" as const,
    template: Effect.succeed(prompt.replace("${path}", () => projectRoot(instance))),
    isOwn: false,
    hints: hints(prompt),
  })
  return [
    { name: Default.INIT, description: "guided AGENTS.md setup", ...templateOf(Prompt.initialize_default) },
    {
      name: Default.REVIEW,
      description: "review changes [commit|branch|pr], defaults to uncommitted",
      subtask: true,
      ...templateOf(Prompt.review_default),
    },
  ]
}

const configured = ({ command = {} }: MergedConfig): ReadonlyArray<Command> =>
  Object.entries(command).map(([name, { agent, model, description, subtask, template }]) => ({
    name,
    agent,
    model,
    description,
    subtask,
    source: "command",
    template: Effect.succeed(template),
    isOwn: true,
    hints: hints(template),
  }))

const textOf = ({ messages }: MCP.PromptResult) =>
  messages.map(({ content }) => (content.type === "text" ? content.text : "")).join("\n")

/** The server's text comes with our own places where the arguments go. */
const lent = (servers: MCP.Interface, key: string, prompt: MCP.Prompt): Command => {
  const places = (prompt.arguments ?? []).map(({ name }, index) => [name, `$${index + 1}`] as const)
  return {
    name: key,
    description: prompt.description,
    source: "mcp",
    template: Effect.map(servers.getPrompt(prompt.client, prompt.name, Object.fromEntries(places)), (result) =>
      result ? textOf(result) : "",
    ),
    isOwn: false,
    hints: places.map(([, place]) => place),
  }
}

const placeOf = (location: string) => [
  "",
  `Base directory for this skill: ${dirname(location)}`,
  "Relative paths in this skill (e.g., scripts/, references/) are relative to this base directory.",
]

const taught = ({ name, description, location, content }: Skill.Info, downloads: string): Command => {
  const isBuiltIn = location === "<built-in>"
  return {
    name,
    description,
    source: "skill",
    template: Effect.succeed([content, ...(isBuiltIn ? [] : placeOf(location))].join("\n")),
    isOwn: !isBuiltIn && !FSUtil.contains(downloads, location),
    hints: [],
  }
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const directories = yield* Global.Service
    const servers = yield* MCP.Service
    const skills = yield* Skill.Service

    const state = yield* InstanceState.make((instance) =>
      Effect.gen(function* () {
        const prompts = Object.entries(yield* servers.prompts())
        const commands = [
          ...builtIn(instance),
          ...configured(yield* config.get()),
          ...prompts.map(([key, prompt]) => lent(servers, key, prompt)),
        ]
        const table = new Map(commands.map((command) => [command.name, command]))
        for (const skill of yield* skills.all())
          if (!table.has(skill.name)) table.set(skill.name, taught(skill, join(directories.cache, "skills")))
        return table as ReadonlyMap<string, Command>
      }).pipe(Effect.withSpan("Command.state")),
    )

    const described = (command: Command): Effect.Effect<Info> =>
      Effect.map(command.template, (template) => ({ ...Struct.omit(command, ["isOwn"]), template }))

    return Service.of({
      get: Effect.fn("Command.get")((name) => InstanceState.use(state, (table) => table.get(name))),
      list: Effect.fn("Command.list")(function* () {
        const table = yield* InstanceState.get(state)
        return yield* Effect.forEach(table.values(), described, { concurrency: "unbounded" })
      }),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, Global.node, MCP.node, Skill.node],
})

export const use = serviceUse(Service)
