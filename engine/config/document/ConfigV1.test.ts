import { assert, describe, it } from "@effect/vitest"
import { Schema } from "effect"
import { InvalidError } from "../ConfigErrorV1.ts"
import * as ConfigParse from "../ConfigParse.ts"
import * as ConfigV1 from "./ConfigV1.ts"

const decode = (value: object) => ConfigParse.schema(ConfigV1.Info, value, "tessaret.json")

/** With the order of the keys: it decides which permission wins. */
const json = (value: unknown) => JSON.stringify(value)

describe("permissions keep the order in which they were written", () => {
  it.each([
    ["deny", { "*": "deny" }],
    [{ "*": "allow", todowrite: "ask", bash: { "git *": "ask", "*": "deny" } }, undefined],
  ])("%j", (permission, expected) => {
    assert.strictEqual(json(decode({ permission }).permission), json(expected ?? permission))
  })
})

describe("an agent's older settings are carried over", () => {
  const agent = (written: object) => decode({ agent: { a: written } }).agent?.["a"]
  it.each([
    [{ write: false }, undefined, { edit: "deny" }],
    [{ write: false, bash: true, edit: true }, undefined, { edit: "allow", bash: "allow" }],
    [{ bash: false }, { "*": "allow" }, { bash: "deny", "*": "allow" }],
    [{ bash: false }, { "*": "allow", bash: "ask" }, { bash: "ask", "*": "allow" }],
    [{}, undefined, {}],
  ])("tools %j with permission %j", (tools, permission, expected) => {
    assert.strictEqual(json(agent({ tools, ...(permission && { permission }) })?.permission), json(expected))
  })

  it("steps from maxSteps, options from undeclared keys", () => {
    assert.strictEqual(agent({ maxSteps: 5 })?.steps, 5)
    assert.strictEqual(agent({ steps: 3, maxSteps: 5 })?.steps, 3)
    assert.deepStrictEqual(agent({ effort: "high", options: { effort: "low", a: 1 } }), {
      effort: "high",
      options: { effort: "high", a: 1 },
      permission: {},
    })
  })
})

const server = { command: ["server"] }

describe("accepts", () => {
  it.each<[string, object]>([
    ["a colour of the theme and one in numbers", { agent: { a: { color: "primary" }, b: { color: "#FF5733" } } }],
    ["a server of the user's own with its extensions", { lsp: { mine: { ...server, extensions: [] } } }],
    ["servers that are switched off", { lsp: { mine: { disabled: true } }, mcp: { a: { enabled: false } } }],
    ["subagents that start none", { subagent_depth: 0 }],
    ["plugins with and without options", { plugin: ["p@1", ["q", { a: 1 }]] }],
  ])("%s", (_, document) => {
    assert.isObject(decode(document))
  })

  it("what a model says beyond its schema, and drops it", () => {
    const models = { m: { name: "M", colour: "red" } }
    assert.deepStrictEqual(decode({ provider: { p: { models } } }).provider?.["p"]?.models, { m: { name: "M" } })
  })
})

it("rejects a pattern so long that no command would ever be compared with it", () => {
  const permission = (length: number) => ({ permission: { bash: { ["a".repeat(length)]: "ask" } } })
  assert.doesNotThrow(() => decode(permission(2000)))
  assert.throws(() => decode(permission(2001)))
})

describe("rejects", () => {
  const extensions = "For custom LSP servers, 'extensions' array is required."
  it.each<[object, string, string?]>([
    [{ permission: { todowrite: { "*": "ask" } } }, "permission.todowrite"],
    [{ agent: { a: { color: "#fff" } } }, "agent.a.color"],
    [{ lsp: { mine: server } }, "lsp", extensions],
    [{ lsp: { typescript: { disabled: false } } }, "lsp.typescript.command"],
    [{ mcp: { a: { type: "local", enabled: true } } }, "mcp.a.command"],
    [{ mcp: { a: { type: "remote", url: "u", oauth: { callbackPort: 65536 } } } }, "mcp.a.oauth.callbackPort"],
    [{ provider: { p: { models: { m: { cost: { input: 1 } } } } } }, "provider.p.models.m.cost.output"],
    [{ provider: { p: { models: { m: { limit: { output: 1 } } } } } }, "provider.p.models.m.limit.context"],
    [{ colour: "red", model: 1 }, "", "Unrecognized key: colour"],
  ])("%j", (document, path, message) => {
    let issues: InvalidError["data"]["issues"] = []
    try {
      decode(document)
    } catch (error) {
      issues = (error as InvalidError).data.issues
    }
    const [first] = issues ?? []
    assert.strictEqual(first?.path.join("."), path)
    if (message) assert.strictEqual(first?.message, message)
  })
})

it("the published schema names its parts", () => {
  const { definitions } = Schema.toJsonSchemaDocument(ConfigV1.Info)
  assert.containsAllKeys(definitions, [
    ...["Config", "LogLevel", "ServerConfig", "LayoutConfig", "AgentConfig", "ProviderConfig"],
    ...["PermissionConfig", "PermissionRuleConfig", "PermissionObjectConfig", "PermissionActionConfig"],
    ...["McpLocalConfig", "McpRemoteConfig", "McpOAuthConfig", "AttachmentConfig", "ImageAttachmentConfig"],
  ])
})
