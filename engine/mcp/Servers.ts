/** The servers of one directory: which there are, how it stands with them, and the connections. */
import type { Client, LoggingLevel } from "@modelcontextprotocol/client"
import { Cause, Effect, Exit, Fiber, FiberMap, Option, Schema } from "effect"
import type * as Config from "../config/Config.ts"
import * as ContextBridge from "../foundation/instance/ContextBridge.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { connectServer, type Live, type Services } from "./connection/connectServer.ts"
import type { Entry } from "./connection/openConnection.ts"
import { LoginNeeded } from "./login/renewLogin.ts"
import * as McpCatalog from "./McpCatalog.ts"
import { McpError } from "./McpError.ts"
import * as mcpEvent from "./mcpEvent.ts"
import type { MCPStatus } from "./McpStatus.ts"

// @effect-diagnostics-next-line errorPayloadShadowsName:off
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("MCP.NotFoundError", { name: Schema.String }) {}

export interface Servers {
  /** Those of the configuration, then those that somebody has added. */
  readonly entries: Effect.Effect<ReadonlyMap<string, Entry>>
  readonly entry: (name: string) => Effect.Effect<Entry, NotFoundError>
  readonly statusOf: (name: string) => MCPStatus
  /** Connects those that nobody has needed so far, and gives all of them that are connected. */
  readonly connected: (isNeeded: (name: string) => boolean) => Effect.Effect<ReadonlyMap<string, Live>>
  readonly add: (name: string, entry: Entry) => Effect.Effect<MCPStatus>
  /** Whatever its entry says. In place of an earlier connection, and of an earlier attempt. */
  readonly connect: (name: string, entry: Entry) => Effect.Effect<MCPStatus>
  readonly disconnect: (name: string) => Effect.Effect<void>
  /** Asks one server. If it doesn't know the connection any more, it is connected anew, or its status says why not. */
  readonly request: <A>(name: string, send: Send<A>) => Effect.Effect<A, McpError>
}

export type Send<A> = (client: Client, timeout: number | undefined) => Effect.Effect<A, McpError>

const disabled: MCPStatus = { status: "disabled" }

/**
 * The server doesn't know the connection any more, or its login. The protocol has 404 for the first, but many servers say 400.
 */
const isForgotten = ({ cause }: McpError) => {
  if (cause instanceof LoginNeeded) return true
  if (!(cause instanceof Error && "status" in cause)) return false
  return cause.status === 404 || (cause.status === 400 && /session/i.test(cause.message))
}

/** Some servers announce other tools whenever they are asked for them, and would keep the engine busy for ever. */
const ANNOUNCEMENT_PAUSE = "200 millis"

const logs: Readonly<Record<LoggingLevel, typeof Effect.logInfo>> = {
  debug: Effect.logDebug,
  info: Effect.logInfo,
  notice: Effect.logInfo,
  warning: Effect.logWarning,
  error: Effect.logError,
  critical: Effect.logError,
  alert: Effect.logError,
  emergency: Effect.logError,
}

/** They end with the scope. */
export const open = Effect.fnUntraced(function* (services: Services, config: Config.Interface) {
  const directory = yield* InstanceState.directory
  const added = new Map<string, Entry>()
  const statuses = new Map<string, MCPStatus>()
  const connections = new Map<string, Live>()

  /** Nobody waits for a server that takes its time to go. */
  const release = (live: Live | undefined) => (live ? Effect.asVoid(Effect.forkDetach(live.close)) : Effect.void)

  yield* Effect.addFinalizer(() => {
    const all = [...connections.values()]
    connections.clear()
    return Effect.forEach(all, ({ close }) => close, { concurrency: "unbounded", discard: true })
  })
  const attempts = yield* FiberMap.make<string, void, never>()

  for (const [key, entry] of Object.entries((yield* config.get()).mcp ?? {}))
    if (!("type" in entry)) yield* Effect.logError("Ignoring MCP config entry without type", { key })

  const configured = Effect.map(config.get(), ({ mcp = {} }) =>
    Object.entries(mcp).flatMap(([name, entry]) =>
      "command" in entry || "url" in entry ? [[name, entry] as const] : [],
    ),
  )
  const entries = Effect.map(configured, (known) => new Map<string, Entry>([...known, ...added]))

  const toolsChanged = (server: string) =>
    Effect.ignoreCause(services.events.publish(mcpEvent.ToolsChanged, { server }))

  /** What the server says by itself counts only as long as its connection is the current one. */
  const watch = Effect.fnUntraced(function* (name: string, { client }: Live, { timeout }: Entry) {
    const bridge = yield* ContextBridge.make()
    const current = () => {
      const live = connections.get(name)
      return live?.client === client ? live : undefined
    }
    const lost = Effect.suspend(() => {
      if (!current()) return Effect.void
      connections.delete(name)
      statuses.set(name, { status: "failed", error: "Connection closed" })
      return Effect.andThen(Effect.logWarning("MCP connection closed", { server: name }), toolsChanged(name))
    })
    let announced = 0
    const relist = Effect.gen(function* () {
      const announcement = ++announced
      yield* Effect.sleep(ANNOUNCEMENT_PAUSE)
      if (announcement !== announced) return
      const tools = current() && (yield* McpCatalog.defs(client, timeout))
      const live = current()
      if (!tools || !live) return
      connections.set(name, { ...live, tools })
      yield* toolsChanged(name)
    })
    client.onclose = () => void bridge.fork(lost)
    if (!client.transport) yield* lost
    client.setNotificationHandler("notifications/message", ({ params: { logger, level, data } }) => {
      void bridge.fork(logs[level]("MCP server log", { server: name, logger, level, data }))
    })
    if (!client.getServerCapabilities()?.tools) return
    client.setNotificationHandler("notifications/tools/list_changed", () => void bridge.fork(relist))
  })

  const keep = Effect.fnUntraced(function* (name: string, live: Live, entry: Entry) {
    const previous = connections.get(name)
    statuses.set(name, { status: "connected" })
    connections.set(name, live)
    yield* watch(name, live, entry)
    yield* release(previous)
  }, Effect.uninterruptible)

  const drop = Effect.fnUntraced(function* (name: string, status: MCPStatus) {
    const previous = connections.get(name)
    statuses.set(name, status)
    connections.delete(name)
    yield* release(previous)
  }, Effect.uninterruptible)

  const attempt = (name: string, entry: Entry) =>
    connectServer(name, entry, directory, services).pipe(
      Effect.flatMap(({ status, live }) => (live ? keep(name, live, entry) : drop(name, status))),
      Effect.withSpan("MCP.createAndStore"),
    )

  const statusOf = (name: string) => statuses.get(name) ?? disabled

  /** A later attempt takes the place of this one, and says how it went. */
  const outcome: (name: string, fiber: Fiber.Fiber<void>) => Effect.Effect<MCPStatus> = Effect.fnUntraced(
    function* (name, fiber) {
      const exit = yield* Fiber.await(fiber)
      if (Exit.isFailure(exit) && !Cause.hasInterruptsOnly(exit.cause)) return yield* Effect.failCause(exit.cause)
      const later = Option.getOrUndefined(yield* FiberMap.get(attempts, name))
      return later && later !== fiber ? yield* outcome(name, later) : statusOf(name)
    },
  )

  const connect: Servers["connect"] = (name, entry) =>
    Effect.flatMap(FiberMap.run(attempts, name, attempt(name, entry)), (fiber) => outcome(name, fiber))

  /** Joins an attempt that is under way. */
  const join = Effect.fnUntraced(function* (name: string, entry: Entry) {
    const running = yield* FiberMap.get(attempts, name)
    yield* Option.isSome(running) ? outcome(name, running.value) : connect(name, entry)
  })

  const begin = (name: string, entry: Entry) => {
    if (statuses.has(name)) return Effect.void
    return entry.enabled === false ? Effect.sync(() => statuses.set(name, disabled)) : join(name, entry)
  }

  const request: Servers["request"] = Effect.fnUntraced(function* (name, send) {
    const entry = (yield* entries).get(name)
    if (entry) yield* begin(name, entry)
    const asked = connections.get(name)?.client
    if (!entry || !asked) return yield* new McpError({ message: `MCP server "${name}" is not connected` })
    const timeout = entry.timeout ?? (yield* config.get()).experimental?.mcp_timeout
    const sendAnew = Effect.fnUntraced(function* (error: McpError) {
      const forgotten = connections.get(name)
      if (forgotten?.client === asked) {
        // Its other requests are about to be refused as well, and have to hear why.
        connections.set(name, { ...forgotten, close: Effect.void })
        yield* join(name, entry)
      }
      const live = connections.get(name)
      return yield* live ? send(live.client, timeout) : error
    })
    return yield* Effect.catchIf(send(asked, timeout), isForgotten, sendAnew)
  })

  const disconnect = (name: string) => Effect.andThen(FiberMap.remove(attempts, name), drop(name, disabled))

  const servers: Servers = {
    entries,
    entry: (name) =>
      Effect.flatMap(entries, (known) =>
        Effect.mapError(Effect.fromNullishOr(known.get(name)), () => new NotFoundError({ name })),
      ),
    statusOf,
    connected: Effect.fnUntraced(function* (isNeeded) {
      const needed = [...(yield* entries)].filter(([name]) => isNeeded(name))
      yield* Effect.forEach(needed, ([name, entry]) => begin(name, entry), { concurrency: "unbounded", discard: true })
      return new Map([...connections].filter(([name]) => isNeeded(name)))
    }),
    add: (name, entry) =>
      Effect.suspend(() => {
        added.set(name, entry)
        return entry.enabled === false ? Effect.as(disconnect(name), disabled) : connect(name, entry)
      }),
    connect,
    disconnect,
    request,
  }
  return servers
})
