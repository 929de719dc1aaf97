import { assert, it } from "@effect/vitest"
import { jsonSchema, type ModelMessage, type ToolSet } from "ai"
import { Effect } from "effect"
import type * as Agent from "../../agent/Agent.ts"
import { InstanceRef } from "../../foundation/instance/InstanceRef.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import type * as Plugin from "../../plugin/Plugin.ts"
import type { Model } from "../../provider/ProviderV1.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"
import { opus } from "../../session/testing/model.ts"
import { instance, question } from "../../session/testing/sessionStore.ts"
import * as LLMRequestPrep from "./LLMRequestPrep.ts"

type Hooks = { readonly [Name in Plugin.HookName]?: (output: any) => void }

const pluginWith = (hooks: Hooks): Plugin.Interface => ({
  list: () => Effect.succeed([]),
  init: () => Effect.void,
  trigger: (name, _, output) =>
    Effect.sync(() => {
      if (name) hooks[name]?.(output)
      return output
    }),
})

const sessionID = SessionID.make("ses_1")
const user = question(sessionID, { system: "Said by the user" })
const agent: Agent.Info = { name: "build", mode: "primary", permission: [], options: {} }
const tool = { inputSchema: jsonSchema({ type: "object" }) }
const hello: ReadonlyArray<ModelMessage> = [{ role: "user", content: "Hello" }]

const modelOf = (providerID: string, npm: string, changes: Partial<Model> = {}): Model => ({
  ...opus,
  providerID: ProviderV2.ID.make(providerID),
  api: { ...opus.api, npm },
  ...changes,
})

const prepare = (changes: Partial<LLMRequestPrep.Input> = {}, hooks: Hooks = {}) => {
  const model = changes.model ?? opus
  const provider = { id: model.providerID, name: "", source: "config", env: [], options: {}, models: {} } as const
  return LLMRequestPrep.prepare({
    user,
    sessionID,
    model,
    agent,
    system: ["Environment", ""],
    messages: hello,
    tools: {},
    provider,
    auth: undefined,
    plugin: pluginWith(hooks),
    flags: { outputTokenMax: undefined, client: "desktop" },
    isWorkflow: false,
    ...changes,
  }).pipe(Effect.provideService(InstanceRef, instance))
}

const systemIn = ({ messages }: LLMRequestPrep.Prepared) =>
  messages.flatMap(({ role, content }) => (role === "system" ? [content] : []))

it.effect("the system prompt is one text, which begins with the agent's own prompt or the model family's", () =>
  Effect.gen(function* () {
    const own = yield* prepare({ agent: { ...agent, prompt: "Own" } })
    assert.deepStrictEqual(systemIn(own), ["Own\nEnvironment\nSaid by the user"])
    const [text = ""] = systemIn(yield* prepare({ agent: { ...agent, prompt: "" } }))
    assert.match(text, /^You are [^]+\nEnvironment\nSaid by the user$/)
  }),
)

it.effect("what plugins add to the system prompt stays apart from its beginning", () =>
  Effect.gen(function* () {
    const short = { agent: { ...agent, prompt: "Own" }, system: [], user: question(sessionID) }
    const add = (output: { system: Array<string> }) => output.system.push("a", "b", "c")
    const added = yield* prepare(short, { "experimental.chat.system.transform": add })
    assert.deepStrictEqual(systemIn(added), ["Own", "a\nb\nc"])
    const change = (output: { system: Array<string> }) => output.system.splice(0, 1, "Other", "a", "b")
    const changed = yield* prepare(short, { "experimental.chat.system.transform": change })
    assert.deepStrictEqual(systemIn(changed), ["Other", "a", "b"])
  }),
)

it.effect("options of the model, the agent and the variant are laid over one another", () =>
  Effect.gen(function* () {
    const model = modelOf("acme", "@ai-sdk/openai-compatible", {
      options: { thinking: { type: "on", budget: 1 }, tags: ["a", "b"] },
      variants: { high: { thinking: { budget: 3 } } },
    })
    const chosen = { ...user, model: { ...user.model, variant: "high" } }
    const effort = { ...agent, options: { thinking: { budget: 2 }, tags: ["c"] } }
    const { params } = yield* prepare({ model, agent: effort, user: chosen })
    assert.deepStrictEqual(params.options, { thinking: { type: "on", budget: 3 }, tags: ["c"] })
    const small = yield* prepare({ model, agent: effort, user: chosen, small: true })
    assert.deepNestedInclude(small.params.options, { "thinking.budget": 2 })
  }),
)

it.effect("a user's subscription carries the system prompt among the options", () =>
  Effect.gen(function* () {
    const model = modelOf("openai", "@ai-sdk/openai")
    const auth = { type: "oauth", refresh: "", access: "", expires: 0 } as const
    const request = yield* prepare({ model, auth, agent: { ...agent, prompt: "Own" } })
    assert.deepStrictEqual(request.messages, [...hello])
    assert.strictEqual(request.params.options["instructions"], "Own\nEnvironment\nSaid by the user")
  }),
)

it.effect("completions at Azure go without what only responses have", () =>
  Effect.gen(function* () {
    const model = modelOf("azure", "@ai-sdk/azure", { options: { useCompletionUrls: true, include: ["x"] } })
    const { params } = yield* prepare({ model, agent: { ...agent, options: { reasoningSummary: "auto" } } })
    assert.doesNotHaveAnyKeys(params.options, ["reasoningSummary", "include"])
  }),
)

it.effect("only the tools that nothing forbids are offered, by name, besides the one for broken calls", () =>
  Effect.gen(function* () {
    const tools: ToolSet = { read: tool, bash: tool, write: tool, edit: tool, glob: tool, invalid: tool }
    const { tools: offered } = yield* prepare({
      tools,
      user: { ...user, tools: { glob: false, invalid: false, read: true } },
      agent: { ...agent, permission: [{ permission: "*", pattern: "*", action: "allow" }] },
      permission: [{ permission: "edit", pattern: "*", action: "deny" }],
    })
    assert.deepStrictEqual(Object.keys(offered), ["bash", "invalid", "read"])
    const strict = yield* prepare({ model: modelOf("openai", "@ai-sdk/openai"), tools: { read: tool } })
    assert.isFalse(strict.tools["read"]?.strict)
  }),
)

it.effect("a history with tool calls goes to GitHub Copilot with a tool that does nothing", () =>
  Effect.gen(function* () {
    const model = modelOf("github-copilot", "@ai-sdk/github-copilot")
    const called: ReadonlyArray<ModelMessage> = [
      ...hello,
      { role: "assistant", content: [{ type: "tool-call", toolCallId: "1", toolName: "read", input: {} }] },
    ]
    assert.deepStrictEqual(Object.keys((yield* prepare({ model, messages: called })).tools), ["_noop"])
    assert.deepStrictEqual(Object.keys((yield* prepare({ model })).tools), [])
  }),
)

it.effect("headers say whose request it is, and plugins have the last word", () =>
  Effect.gen(function* () {
    const named = (output: { headers: Record<string, string> }) => Object.assign(output.headers, { "x-a": "plugin" })
    const model = modelOf("acme", "@ai-sdk/openai-compatible", { headers: { "x-a": "model", "x-b": "model" } })
    const parentSessionID = SessionID.make("ses_0")
    const { headers } = yield* prepare({ model, parentSessionID }, { "chat.headers": named })
    assert.deepInclude(headers, { "x-a": "plugin", "x-b": "model", "x-parent-session-id": "ses_0" })
    const own = yield* prepare({ model: modelOf("tessaret-go", "@ai-sdk/openai-compatible") })
    assert.deepInclude(own.headers, {
      "x-tessaret-project": "project",
      "x-tessaret-session": "ses_1",
      "x-tessaret-client": "desktop",
    })
  }),
)
