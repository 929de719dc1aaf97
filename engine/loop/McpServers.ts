/** The servers that lend the engine their tools and resources, as far as the loop uses them. Without any, nothing is offered. */
import { Context, Effect, type JsonSchema, Layer } from "effect"
import * as LayerNode from "../foundation/service/LayerNode.ts"

export interface Client {
  readonly getServerCapabilities: () => { readonly resources?: object | undefined } | undefined
}

/** Entries as their servers gave them. */
export interface Resource {
  /** The name of the server. */
  readonly client: string
  readonly name: string
  readonly uri: string
  readonly [field: string]: unknown
}

export interface ResourceTemplate extends Omit<Resource, "uri"> {
  readonly uriTemplate: string
}

/** What a server says when one of its tools is called. */
export interface CallResult {
  readonly content: ReadonlyArray<{ readonly type: string; readonly [field: string]: unknown }>
  readonly metadata?: Readonly<Record<string, unknown>> | undefined
}

export interface ServerTool {
  readonly description: string
  readonly inputSchema: JsonSchema.JsonSchema
  /** Rejects with what an error result says. */
  readonly execute: (args: unknown, options: { readonly abortSignal: AbortSignal }) => Promise<CallResult>
}

export interface Instructions {
  readonly name: string
  readonly instructions: string
  /** The keys of the server's tools. */
  readonly tools: ReadonlyArray<string>
}

export interface Interface {
  readonly clients: () => Effect.Effect<Readonly<Record<string, Client>>>
  /** By a key that names the server and the tool. */
  readonly tools: () => Effect.Effect<Readonly<Record<string, ServerTool>>>
  readonly resources: (server?: string) => Effect.Effect<Readonly<Record<string, Resource>>>
  readonly resourceTemplates: (server?: string) => Effect.Effect<Readonly<Record<string, ResourceTemplate>>>
  readonly readResource: (server: string, uri: string) => Effect.Effect<{ readonly contents: unknown } | undefined>
  /** What connected servers want agents to know, by the server's name. */
  readonly instructions: () => Effect.Effect<ReadonlyArray<Instructions>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/MCP") {}

export const layer = Layer.succeed(Service, {
  clients: () => Effect.succeed({}),
  tools: () => Effect.succeed({}),
  resources: () => Effect.succeed({}),
  resourceTemplates: () => Effect.succeed({}),
  readResource: () => Effect.undefined,
  instructions: () => Effect.succeed([]),
})

export const node = LayerNode.make({ service: Service, layer, deps: [] })
