/**
 * Skills: folders with a `SKILL.md` that teaches an agent something when a task calls for it. They are found when a
 * directory first needs them, and stay as they were then until its instance is disposed.
 */
import { Context, Effect, Layer, Schema } from "effect"
import * as Config from "../../config/Config.ts"
import * as Global from "../../foundation/environment/Global.ts"
import * as RuntimeFlags from "../../foundation/environment/RuntimeFlags.ts"
import * as EventV2Bridge from "../../foundation/event/EventV2Bridge.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { evaluate, type Ruleset } from "../../permission/PermissionRule.ts"
import { customize_tessaret_default } from "../../prompt/prompts.ts"
import { discoverSkills } from "./discoverSkills.ts"
import { loadSkill } from "./loadSkill.ts"
import * as SkillDiscovery from "./SkillDiscovery.ts"

export const Info = Schema.Struct({
  name: Schema.String,
  description: optionalOmitted(Schema.String),
  /** The path of its `SKILL.md`. */
  location: Schema.String,
  /** What it teaches. */
  content: Schema.String,
}).annotate({ identifier: "Skill" })
export type Info = typeof Info.Type

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Skill.NotFoundError", {
  // @effect-diagnostics-next-line errorPayloadShadowsName:off
  name: Schema.String,
  available: Schema.Array(Schema.String),
}) {
  override get message() {
    return `Skill "${this.name}" not found. Available skills: ${this.available.join(", ") || "none"}`
  }
}

export interface Interface {
  readonly get: (name: string) => Effect.Effect<Info | undefined>
  readonly require: (name: string) => Effect.Effect<Info, NotFoundError>
  readonly all: () => Effect.Effect<ReadonlyArray<Info>>
  /** The folders of all skills, also of those that can't be read. */
  readonly dirs: () => Effect.Effect<ReadonlyArray<string>>
  /** By name, without those that the agent may not use. */
  readonly available: (agent?: { readonly permission: Ruleset }) => Effect.Effect<ReadonlyArray<Info>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Skill") {}

/** How to configure the engine itself; always there, unless somebody's own skill has its name. */
const builtIn: Info = {
  name: "customize-tessaret",
  description:
    "Use this whenever the user wants to change how Tessaret itself is set up: its configuration files, agents, commands, skills, plugins, permissions, models or MCP servers. Not for the configuration of the user's own project.",
  location: "<built-in>",
  content: customize_tessaret_default,
}

const byName = (one: Info, other: Info) => one.name.localeCompare(other.name)

/** The later of two skills with one name counts, in the place of the earlier. */
const tableOf = Effect.fnUntraced(function* (skills: ReadonlyArray<Info>) {
  const table = new Map([[builtIn.name, builtIn]])
  for (const skill of skills) {
    const existing = table.get(skill.name)?.location
    const duplicate = skill.location
    if (existing) yield* Effect.logWarning("duplicate skill name", { name: skill.name, existing, duplicate })
    table.set(skill.name, skill)
  }
  yield* Effect.logInfo("init", { count: table.size })
  return table as ReadonlyMap<string, Info>
})

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const found = yield* InstanceState.make((instance) =>
      discoverSkills(instance).pipe(Effect.orDie, Effect.withSpan("Skill.discovery")),
    )
    const state = yield* InstanceState.make(() =>
      Effect.gen(function* () {
        const { matches } = yield* InstanceState.get(found)
        const skills = yield* Effect.forEach(matches, loadSkill, { concurrency: "unbounded" })
        return yield* tableOf(skills.filter((skill) => skill !== undefined))
      }).pipe(Effect.withSpan("Skill.state")),
    )
    const all = InstanceState.use(state, (table) => [...table.values()])

    const require: Interface["require"] = Effect.fn("Skill.require")(function* (name) {
      const table = yield* InstanceState.get(state)
      return table.get(name) ?? (yield* new NotFoundError({ name, available: [...table.keys()].toSorted() }))
    })

    return Service.of({
      get: Effect.fn("Skill.get")((name) => InstanceState.use(state, (table) => table.get(name))),
      require,
      all: Effect.fn("Skill.all")(() => all),
      dirs: Effect.fn("Skill.dirs")(() => InstanceState.use(found, ({ dirs }) => dirs)),
      available: Effect.fn("Skill.available")(function* (agent) {
        const skills = (yield* all).toSorted(byName)
        return agent ? skills.filter(({ name }) => evaluate("skill", name, agent.permission).action !== "deny") : skills
      }),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [SkillDiscovery.node, Config.node, EventV2Bridge.node, FSUtil.node, Global.node, RuntimeFlags.node],
})

export const use = serviceUse(Service)

const escapes: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" }

const element = ({ name, description, location }: Info) => [
  "  <skill>",
  `    <name>${name}</name>`,
  `    <description>${description}</description>`,
  `    <location>${location.replace(/[&<>]/g, (letter) => escapes[letter]!)}</location>`,
  "  </skill>",
]

/** The skills as a model reads them. One without a description can't be chosen, so it isn't mentioned. */
export const fmt = (skills: ReadonlyArray<Info>, { verbose }: { readonly verbose: boolean }): string => {
  const described = skills.filter(({ description }) => description).toSorted(byName)
  if (described.length === 0) return "No skills are currently available."
  const lines = verbose
    ? ["<available_skills>", ...described.flatMap(element), "</available_skills>"]
    : ["## Available Skills", ...described.map(({ name, description }) => `- **${name}**: ${description}`)]
  return lines.join("\n")
}
