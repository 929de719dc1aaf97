/** The agents that the configuration changes or adds, in its documents and in files of their own. */
import { Cause, Effect, Exit, type Types } from "effect"
import * as ConfigParse from "../../../config/ConfigParse.ts"
import * as ConfigAgentV1 from "../../../config/document/ConfigAgentV1.ts"
import * as ConfigMigrateV1 from "../../../config/next/ConfigMigrateV1.ts"
import * as ConfigV2 from "../../../config/next/ConfigV2.ts"
import { tellUnreadable } from "../../../config/markdownEntries.ts"
import * as ConfigAgentV2 from "../../../config/next/document/ConfigAgentV2.ts"
import * as Global from "../../../foundation/environment/Global.ts"
import type * as FSUtil from "../../../foundation/filesystem/FSUtil.ts"
import type * as PermissionV2 from "../../../permission/next/PermissionV2.ts"
import * as AgentV2 from "../AgentV2.ts"
import { define } from "../PluginHost.ts"
import { configuredModel } from "./configuredModel.ts"
import { type MarkdownFile, markdownFiles } from "./markdownFiles.ts"

type Named = readonly [name: string, entry: ConfigAgentV2.Info]

const isNewer = (fields: object) => Object.keys(fields).every((key) => Object.hasOwn(ConfigAgentV2.Info.fields, key))

/** The file's own text takes the place of a prompt in its head. */
const decode = ({ name, fields, body }: MarkdownFile): Exit.Exit<ConfigAgentV2.Info, unknown> => {
  if (isNewer(fields)) return ConfigParse.decode(ConfigAgentV2.Info, { ...fields, system: body })
  const older = ConfigParse.decode(ConfigAgentV1.Info, { name, ...fields, prompt: body })
  return Exit.isSuccess(older)
    ? ConfigParse.decode(ConfigAgentV2.Info, ConfigMigrateV1.migrateAgent(older.value))
    : older
}

const agentsIn = Effect.fnUntraced(function* (files: ReadonlyArray<MarkdownFile>, changes: ConfigAgentV2.Info = {}) {
  const agents: Array<Named> = []
  for (const file of files) {
    if (file.body === "" && Object.keys(file.fields).length === 0) continue
    const entry = decode(file)
    if (Exit.isSuccess(entry)) agents.push([file.name, { ...entry.value, ...changes }])
    else yield* tellUnreadable(file.path, Cause.squash(entry.cause))
  }
  return agents
})

const namedIn = Effect.fnUntraced(function* (entry: ConfigV2.Entry) {
  if (entry.type === "document") return Object.entries(entry.info.agents ?? {})
  return [
    ...(yield* agentsIn(yield* markdownFiles(entry.path, "{agent,agents}/**/*.md"))),
    ...(yield* agentsIn(yield* markdownFiles(entry.path, "{mode,modes}/*.md"), { mode: "primary" })),
  ]
})

/** Actions on files, whose rules may speak of the user's home. */
const onFiles = ["external_directory", "read", "edit"]

const inHome =
  (home: string) =>
  (rule: PermissionV2.Rule): PermissionV2.Rule =>
    onFiles.includes(rule.action)
      ? { ...rule, resource: rule.resource.replace(/^(?:~(?=\/|$)|\$HOME(?=[\\/]|$))/, () => home) }
      : rule

type MutableAgent = Types.DeepMutable<AgentV2.Info>

const change = (agent: MutableAgent, entry: ConfigAgentV2.Info, rules: PermissionV2.Ruleset): void => {
  const { model, variant, request = {}, permissions: _, disabled: __, ...replaced } = entry
  const named = configuredModel({ model, variant }, agent.model)
  if (named) agent.model = named
  Object.assign(agent.request.headers, request.headers)
  Object.assign(agent.request.body, request.body)
  Object.assign(agent, replaced)
  agent.permissions.push(...rules.map((rule) => ({ ...rule })))
}

/** What can't be read of the configuration may have forbidden something. */
const askForEverything = ({ permissions }: MutableAgent): void => {
  for (const rule of permissions) if (rule.effect === "allow") rule.effect = "ask"
}

export const ConfigAgentPlugin = define({
  id: "config-agent",
  effect: Effect.fnUntraced(function* ({ agent }) {
    const config = yield* ConfigV2.Service
    const { home } = yield* Global.Service
    const services = yield* Effect.context<FSUtil.Service>()
    const rulesOf = (rules: PermissionV2.Ruleset = []) => rules.map(inHome(home))

    yield* agent.transform((draft) =>
      Effect.gen(function* () {
        const entries = yield* config.entries()
        const named = (yield* Effect.forEach(entries, namedIn)).flat()
        const global = entries.flatMap((entry) => rulesOf(entry.info?.permissions))
        const addGlobal = ({ permissions }: MutableAgent) =>
          void permissions.push(...global.map((rule) => ({ ...rule })))
        const first = ConfigV2.latest(entries, "default_agent")
        if (first !== undefined) draft.default(AgentV2.ID.make(first))
        for (const { id } of draft.list()) draft.update(id, addGlobal)
        for (const [name, entry] of named) {
          const id = AgentV2.ID.make(name)
          if (entry.disabled) {
            draft.remove(id)
            continue
          }
          if (!draft.get(id)) draft.update(id, addGlobal)
          draft.update(id, (agent) => change(agent, entry, rulesOf(entry.permissions)))
        }
        if ((yield* config.faults()).length > 0) for (const { id } of draft.list()) draft.update(id, askForEverything)
      }).pipe(Effect.provideContext(services)),
    )
  }),
})
