/**
 * The servers that lend the engine their tools, prompts and resources, as the configuration of a directory names them. Each is
 * started when somebody may first use it, and kept until the directory's instance is disposed.
 */
import type { Tool } from "@modelcontextprotocol/client"
import { Context, Effect, Layer, Schema } from "effect"
import * as Config from "../config/Config.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as EffectFlock from "../foundation/lock/EffectFlock.ts"
import * as AppProcess from "../foundation/process/AppProcess.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { mayLeaveTool, type Ruleset } from "../permission/PermissionRule.ts"
import type { Entry } from "./connection/openConnection.ts"
import * as Logins from "./login/Logins.ts"
import * as McpAuth from "./login/McpAuth.ts"
import * as McpBrowser from "./login/McpBrowser.ts"
import * as McpCatalog from "./McpCatalog.ts"
import { McpError } from "./McpError.ts"
import type { MCPStatus } from "./McpStatus.ts"
import * as Servers from "./Servers.ts"

export type { CallResult } from "./McpCatalog.ts"
export { McpError } from "./McpError.ts"
export { MCPStatus } from "./McpStatus.ts"
export { NotFoundError } from "./Servers.ts"

const { String, Struct } = Schema

export const McpResource = Struct({
  name: String,
  uri: String,
  description: optionalOmitted(String),
  mimeType: optionalOmitted(String),
  /** The name of the server. */
  client: String,
}).annotate({ identifier: "McpResource" })
export type McpResource = typeof McpResource.Type

/** As the server lists it. */
export interface ResourceTemplate {
  readonly client: string
  readonly name: string
  readonly uriTemplate: string
}

export interface Prompt {
  readonly client: string
  readonly name: string
  readonly description?: string | undefined
  readonly arguments?: ReadonlyArray<{ readonly name: string }> | undefined
}

export interface PromptResult {
  readonly messages: ReadonlyArray<{ readonly content: { readonly type: string; readonly text?: unknown } }>
}

export interface McpToolEntry {
  /** The name of the server. */
  readonly server: string
  /** As the server lists it. */
  readonly def: Pick<Tool, "name" | "description" | "inputSchema" | "outputSchema">
}

export interface Client {
  readonly getServerCapabilities: () => { readonly resources?: object | undefined } | undefined
}

export interface Instructions {
  readonly name: string
  readonly instructions: string
  /** The keys of the server's tools. */
  readonly tools: ReadonlyArray<string>
}

type Record<A> = Readonly<globalThis.Record<string, A>>

/** Where rules are given, only servers count of which these may leave a tool, and no other one is started. */
export interface Interface extends Omit<Logins.Logins, "cancel"> {
  readonly status: () => Effect.Effect<Record<MCPStatus>>
  readonly clients: (rules?: Ruleset) => Effect.Effect<Record<Client>>
  /** By a key that names the server and the tool. */
  readonly tools: (rules?: Ruleset) => Effect.Effect<Record<McpToolEntry>>
  /** The answer as the server gave it. An answer that tells of an error is a failure. */
  readonly callTool: (
    tool: McpToolEntry,
    args: unknown,
    abort?: AbortSignal,
  ) => Effect.Effect<McpCatalog.CallResult, McpError>
  readonly prompts: () => Effect.Effect<Record<Prompt>>
  /** Nothing if the server can't be asked. */
  readonly getPrompt: (server: string, name: string, args: Record<string>) => Effect.Effect<PromptResult | undefined>
  readonly resources: (server?: string) => Effect.Effect<Record<McpResource>>
  readonly resourceTemplates: (server?: string) => Effect.Effect<Record<ResourceTemplate>>
  readonly readResource: (server: string, uri: string) => Effect.Effect<{ readonly contents: unknown } | undefined>
  /** What connected servers want agents to know, by the server's name. */
  readonly instructions: (rules?: Ruleset) => Effect.Effect<ReadonlyArray<Instructions>>
  /** Until the instance is disposed. Answers how it stands with all servers then. */
  readonly add: (name: string, entry: Entry) => Effect.Effect<{ readonly status: Record<MCPStatus> }>
  readonly connect: (name: string) => Effect.Effect<void, Servers.NotFoundError>
  readonly disconnect: (name: string) => Effect.Effect<void, Servers.NotFoundError>
  /** Forgets the login. A connection that stands stays. */
  readonly removeAuth: (name: string) => Effect.Effect<void>
  readonly supportsOAuth: (name: string) => Effect.Effect<boolean, Servers.NotFoundError>
  readonly hasStoredTokens: (name: string) => Effect.Effect<boolean>
  readonly getAuthStatus: (name: string) => Effect.Effect<"authenticated" | "expired" | "not_authenticated">
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/MCP") {}

const everybody = () => true

const usableUnder = (rules: Ruleset | undefined) =>
  rules ? (name: string) => mayLeaveTool(McpCatalog.toolPrefix(name), rules) : everybody

const byKey = <A>(lists: ReadonlyArray<Record<A>>): Record<A> => Object.assign({}, ...lists)

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const store = yield* McpAuth.Service
    const services = {
      processes: yield* AppProcess.Service,
      locks: yield* EffectFlock.Service,
      events: yield* EventV2Bridge.Service,
      browser: yield* McpBrowser.Service,
      store,
    }
    const state = yield* InstanceState.make(() =>
      Effect.gen(function* () {
        const servers = yield* Servers.open(services, config)
        return { servers, logins: yield* Logins.open(services, servers) }
      }).pipe(Effect.withSpan("MCP.state")),
    )
    const servers = InstanceState.use(state, (all) => all.servers)
    const logins = InstanceState.use(state, (all) => all.logins)

    const connected = (isNeeded: (name: string) => boolean) =>
      Effect.flatMap(servers, (known) => known.connected(isNeeded))

    const only = (server: string) => connected((name) => name === server)

    const request = <A>(server: string, send: Servers.Send<A>) =>
      Effect.flatMap(servers, (known) => known.request(server, send))

    /** What all of them list, or one. */
    const gather = <A>(list: (server: string) => Effect.Effect<Record<A>>, server?: string) =>
      (server === undefined ? connected(everybody) : only(server)).pipe(
        Effect.flatMap((all) => Effect.forEach(all.keys(), list, { concurrency: "unbounded" })),
        Effect.map(byKey),
      )

    const status = Effect.fn("MCP.status")(function* () {
      yield* connected(everybody)
      const known = yield* servers
      return Object.fromEntries([...(yield* known.entries).keys()].map((name) => [name, known.statusOf(name)]))
    })

    /** One request to one server, which may have gone. */
    const ask = <A>(operation: string, server: string, fields: object, send: Servers.Send<A>) =>
      Effect.gen(function* () {
        if (!(yield* only(server)).has(server)) {
          yield* Effect.logWarning(`client not found for ${operation}`, { clientName: server })
          return undefined
        }
        return yield* request(server, send).pipe(
          Effect.catch(({ message: error }) =>
            Effect.as(Effect.logError(`failed to ${operation}`, { clientName: server, ...fields, error }), undefined),
          ),
        )
      }).pipe(Effect.withSpan(`MCP.${operation}`))

    return Service.of({
      status,
      clients: Effect.fn("MCP.clients")((rules) =>
        Effect.map(connected(usableUnder(rules)), (all) =>
          Object.fromEntries([...all].map(([name, { client }]) => [name, client])),
        ),
      ),
      tools: Effect.fn("MCP.tools")((rules) =>
        Effect.map(connected(usableUnder(rules)), (all) =>
          Object.fromEntries(
            [...all].flatMap(([server, { tools }]) =>
              tools.map((def) => [McpCatalog.toolName(server, def.name), { server, def }]),
            ),
          ),
        ),
      ),
      callTool: Effect.fn("MCP.callTool")(({ server, def }, args, abort) =>
        request(server, (client, timeout) => McpCatalog.callTool(client, def, args, { timeout, abort })),
      ),
      prompts: Effect.fn("MCP.prompts")(() =>
        gather((server) => McpCatalog.fetch(server, request(server, McpCatalog.prompts), "prompts")),
      ),
      getPrompt: (server, promptName, args) =>
        ask("getPrompt", server, { promptName }, (client, timeout) =>
          McpCatalog.getPrompt(client, promptName, args, timeout),
        ),
      resources: Effect.fn("MCP.resources")((one) =>
        gather(
          (server) => McpCatalog.fetch(server, request(server, McpCatalog.resources), "resources", ({ uri }) => uri),
          one,
        ),
      ),
      resourceTemplates: Effect.fn("MCP.resourceTemplates")((one) =>
        gather((server) => {
          const templates = request(server, McpCatalog.resourceTemplates)
          return McpCatalog.fetch(server, templates, "resource templates", ({ uriTemplate }) => uriTemplate)
        }, one),
      ),
      readResource: (server, resourceUri) =>
        ask("readResource", server, { resourceUri }, (client, timeout) =>
          McpCatalog.readResource(client, resourceUri, timeout),
        ),
      instructions: Effect.fn("MCP.instructions")((rules) =>
        Effect.map(connected(usableUnder(rules)), (all) =>
          [...all]
            .flatMap(([name, { instructions, tools }]) =>
              instructions
                ? [{ name, instructions, tools: tools.map((tool) => McpCatalog.toolName(name, tool.name)) }]
                : [],
            )
            .toSorted((one, other) => one.name.localeCompare(other.name)),
        ),
      ),
      add: Effect.fn("MCP.add")(function* (name, entry) {
        yield* (yield* servers).add(name, entry)
        return { status: yield* status() }
      }),
      connect: Effect.fn("MCP.connect")(function* (name) {
        const known = yield* servers
        yield* known.connect(name, { ...(yield* known.entry(name)), enabled: true })
      }),
      disconnect: Effect.fn("MCP.disconnect")(function* (name) {
        const known = yield* servers
        yield* known.entry(name)
        yield* known.disconnect(name)
      }),
      startAuth: Effect.fn("MCP.startAuth")((name) => Effect.flatMap(logins, (all) => all.startAuth(name))),
      finishAuth: Effect.fn("MCP.finishAuth")((name, code) =>
        Effect.flatMap(logins, (all) => all.finishAuth(name, code)),
      ),
      authenticate: Effect.fn("MCP.authenticate")((name, onAuthorization) =>
        Effect.flatMap(logins, (all) => all.authenticate(name, onAuthorization)),
      ),
      removeAuth: Effect.fn("MCP.removeAuth")(function* (name) {
        yield* (yield* logins).cancel(name)
        yield* store.remove(name)
      }),
      supportsOAuth: Effect.fn("MCP.supportsOAuth")(function* (name) {
        const entry = yield* (yield* servers).entry(name)
        return entry.type === "remote" && entry.oauth !== false
      }),
      hasStoredTokens: Effect.fn("MCP.hasStoredTokens")((name) =>
        Effect.map(store.get(name), (entry) => entry?.tokens !== undefined),
      ),
      getAuthStatus: Effect.fn("MCP.getAuthStatus")(function* (name) {
        const entry = (yield* (yield* servers).entries).get(name)
        if (entry?.type !== "remote") return "not_authenticated"
        const tokens = (yield* store.getForUrl(name, entry.url))?.tokens
        if (!tokens) return "not_authenticated"
        return tokens.expiresAt && tokens.expiresAt < Date.now() / 1000 ? "expired" : "authenticated"
      }),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, McpAuth.node, AppProcess.node, EffectFlock.node, EventV2Bridge.node, McpBrowser.node],
})

export const use = serviceUse(Service)
