/** Which service searches the web for a location's agents, and with which keys. */
import { Context, Effect, Layer } from "effect"
import * as RuntimeFlags from "../../foundation/environment/RuntimeFlags.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { chosenProvider, keyFrom, type WebSearchProvider } from "../web/WebSearchProvider.ts"

export interface Interface {
  /** The one that the user has chosen. */
  readonly provider: WebSearchProvider | undefined
  readonly enableExa: boolean
  readonly enableParallel: boolean
  readonly exaApiKey: string | undefined
  readonly parallelApiKey: string | undefined
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/WebSearchConfig") {}

export const layer = Layer.effect(
  Service,
  Effect.map(RuntimeFlags.Service, ({ enableExa, enableParallel }) => ({
    provider: chosenProvider(),
    enableExa,
    enableParallel,
    exaApiKey: keyFrom("EXA_API_KEY"),
    parallelApiKey: keyFrom("PARALLEL_API_KEY"),
  })),
)

export const node = makeLocationNode({ service: Service, layer, deps: [RuntimeFlags.node] })
