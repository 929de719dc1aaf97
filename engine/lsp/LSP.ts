/**
 * The language servers of a directory: what they say about files that were changed, and what they know of the code. They
 * run only where the configuration wants them, from the first file on that they are for.
 */
import { relative } from "node:path"
import { Context, Effect, Layer, Schema, type Scope } from "effect"
import * as Config from "../config/Config.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as ContextBridge from "../foundation/instance/ContextBridge.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { withTimeout } from "../foundation/withTimeout.ts"
import { fileUri, getFilePath } from "./client/fileUri.ts"
import {
  DIAGNOSTICS_DOCUMENT_WAIT_TIMEOUT_MS,
  DIAGNOSTICS_FULL_WAIT_TIMEOUT_MS,
  type LSPClient,
  type Mode,
} from "./client/LSPClient.ts"
import type { Diagnostic } from "./Diagnostic.ts"
import type { DocumentSymbol } from "./DocumentSymbol.ts"
import { enabledServers } from "./enabledServers.ts"
import { followFiles } from "./followFiles.ts"
import * as LspEvent from "./LspEvent.ts"
import * as Means from "./Means.ts"
import { RunningServers } from "./RunningServers.ts"

/** By the normalised path of their file. */
export type Diagnostics = Readonly<Record<string, ReadonlyArray<Diagnostic>>>

export const Status = Schema.Struct({
  id: Schema.String,
  name: Schema.String,
  /** Relative to the directory, and empty for the directory itself. */
  root: Schema.String,
  status: Schema.Literals(["connected", "error"]),
}).annotate({ identifier: "LSPStatus" })
export type Status = typeof Status.Type

/** A place in a file. Both numbers count from 0. */
export interface Place {
  readonly file: string
  readonly line: number
  readonly character: number
}

type Answers = Effect.Effect<ReadonlyArray<unknown>>

export interface Interface {
  readonly init: () => Effect.Effect<void>
  /** Of the servers that run. */
  readonly status: () => Effect.Effect<ReadonlyArray<Status>>
  /** Whether any server is for this file. */
  readonly hasClients: (file: string) => Effect.Effect<boolean>
  /** Shows the servers how the file is now. With a mode, returns when they have looked at the file, or at everything. */
  readonly touchFile: (path: string, mode?: Mode) => Effect.Effect<void>
  readonly diagnostics: () => Effect.Effect<Diagnostics>
  /** An answer for each server of the file, null where it has none. */
  readonly hover: (place: Place) => Answers
  readonly definition: (place: Place) => Answers
  readonly references: (place: Place) => Answers
  readonly implementation: (place: Place) => Answers
  /** What the file declares, as all of its servers say. The address begins with "file:". */
  readonly documentSymbol: (uri: string) => Effect.Effect<ReadonlyArray<DocumentSymbol>>
  /** Of all servers that run. */
  readonly workspaceSymbol: (query: string) => Answers
  readonly prepareCallHierarchy: (place: Place) => Answers
  readonly incomingCalls: (place: Place) => Answers
  readonly outgoingCalls: (place: Place) => Answers
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/LSP") {}

/** Longer than that, nobody waits for a server, be it installed, started or asked. */
const longestQuestion = 15_000

/** Classes, functions and the like; not each field of them. */
const kinds = new Set([5, 6, 10, 11, 12, 13, 14, 23])
const mostSymbols = 10

type Ask = (client: LSPClient) => Promise<unknown>

const question =
  (method: string, params: object): Ask =>
  ({ connection }) =>
    connection.sendRequest(method, params)

const positionOf = ({ file, line, character }: Place) => ({
  textDocument: { uri: fileUri(file) },
  position: { line, character },
})

const asList = (answer: unknown): ReadonlyArray<unknown> => (Array.isArray(answer) ? answer : answer ? [answer] : [])

/** Who calls the function there, or whom it calls. */
const calls =
  (method: string, place: Place): Ask =>
  async ({ connection }) => {
    const [item] = asList(await connection.sendRequest("textDocument/prepareCallHierarchy", positionOf(place)))
    return item ? connection.sendRequest(method, { item }) : []
  }

const symbols =
  (query: string): Ask =>
  async ({ connection }) =>
    asList(await connection.sendRequest("workspace/symbol", { query }))
      .filter((symbol) => kinds.has((symbol as { readonly kind: number }).kind))
      .slice(0, mostSymbols)

/** What goes wrong leaves no answer. */
const answerOf = (ask: Ask) => async (client: LSPClient) => {
  try {
    return await ask(client)
  } catch {
    return null
  }
}

const answerInTime = (ask: Ask) => (client: LSPClient) =>
  withTimeout(answerOf(ask)(client), longestQuestion).catch(() => null)

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const events = yield* EventV2Bridge.Service
    const means = yield* Means.make

    const open = Effect.fn("LSP.state")(function* (instance: InstanceContext) {
      const { lsp } = yield* config.get()
      const servers = enabledServers(lsp, means.flags)
      if (lsp) yield* Effect.logInfo("enabled LSP servers", { serverIds: [...servers.keys()].join(", ") })
      else yield* Effect.logInfo("all LSPs are disabled")
      if (lsp && typeof lsp === "object")
        for (const [id, { disabled }] of Object.entries(lsp))
          if (disabled) yield* Effect.logInfo(`LSP server ${id} is disabled`)
      const bridge = yield* ContextBridge.make<Scope.Scope>()
      let isFollowing = false
      const follow = Effect.suspend(() => {
        if (isFollowing) return Effect.void
        isFollowing = true
        return followFiles(instance.directory, (changes) => running.tellOf(changes))
      })
      const onChange = () => void bridge.fork(Effect.andThen(events.publish(LspEvent.Updated, {}), follow))
      const onFailure = (serverID: string, error: unknown) =>
        void bridge.fork(Effect.logWarning("a language server can't be started", { serverID, error }))
      const running = new RunningServers({ instance, servers, means, onChange, onFailure })
      return running
    })

    const state = yield* InstanceState.make((instance) =>
      Effect.acquireRelease(open(instance), (running) => Effect.promise(() => running.close())),
    )
    const running = InstanceState.get(state)

    /** An answer of each server of the file. */
    const askAbout = (file: string, ask: Ask) =>
      Effect.flatMap(running, (servers) => Effect.promise(() => servers.ask(file, longestQuestion, answerOf(ask))))

    const listAbout = (file: string, ask: Ask) => Effect.map(askAbout(file, ask), (answers) => answers.flatMap(asList))

    const about = (method: string, extra: object = {}) =>
      Effect.fn(`LSP.${method}`)((place: Place) =>
        listAbout(place.file, question(`textDocument/${method}`, { ...positionOf(place), ...extra })),
      )

    return Service.of({
      init: Effect.fn("LSP.init")(() => Effect.asVoid(running)),
      status: Effect.fn("LSP.status")(function* () {
        const directory = yield* InstanceState.directory
        return (yield* running).clients.map(({ serverID, root }) => ({
          id: serverID,
          name: serverID,
          root: relative(directory, root),
          status: "connected" as const,
        }))
      }),
      hasClients: Effect.fn("LSP.hasClients")((file) =>
        Effect.flatMap(running, (servers) => Effect.promise(() => servers.areThereFor(file))),
      ),
      touchFile: Effect.fn("LSP.touchFile")(function* (path, mode) {
        yield* Effect.logInfo("touching file", { file: path })
        const servers = yield* running
        const timeout = mode === "full" ? DIAGNOSTICS_FULL_WAIT_TIMEOUT_MS : DIAGNOSTICS_DOCUMENT_WAIT_TIMEOUT_MS
        yield* Effect.promise(() => servers.show(path, timeout, mode))
      }),
      diagnostics: Effect.fn("LSP.diagnostics")(function* () {
        const found: Record<string, ReadonlyArray<Diagnostic>> = {}
        for (const client of (yield* running).clients)
          for (const [path, list] of client.diagnostics) found[path] = [...(found[path] ?? []), ...list]
        return found
      }),
      hover: Effect.fn("LSP.hover")((place) => askAbout(place.file, question("textDocument/hover", positionOf(place)))),
      definition: about("definition"),
      references: about("references", { context: { includeDeclaration: true } }),
      implementation: about("implementation"),
      documentSymbol: Effect.fn("LSP.documentSymbol")((uri) => {
        const file = getFilePath(uri)
        if (file === undefined) return Effect.succeed([])
        const symbols = listAbout(file, question("textDocument/documentSymbol", { textDocument: { uri } }))
        return Effect.map(symbols, (found) => found as ReadonlyArray<DocumentSymbol>)
      }),
      workspaceSymbol: Effect.fn("LSP.workspaceSymbol")((query) =>
        Effect.flatMap(running, ({ clients }) =>
          Effect.promise(() => Promise.all(clients.map(answerInTime(symbols(query))))),
        ).pipe(Effect.map((answers) => answers.flatMap(asList))),
      ),
      prepareCallHierarchy: about("prepareCallHierarchy"),
      incomingCalls: Effect.fn("LSP.incomingCalls")((place) =>
        listAbout(place.file, calls("callHierarchy/incomingCalls", place)),
      ),
      outgoingCalls: Effect.fn("LSP.outgoingCalls")((place) =>
        listAbout(place.file, calls("callHierarchy/outgoingCalls", place)),
      ),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, EventV2Bridge.node, ...Means.needed],
})

export const use = serviceUse(Service)
