/** What the configuration needs to know of the user's hosted account. */
import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "../foundation/service/Node.ts"

export interface Account {
  readonly id: string
  /** Address of the account's server. */
  readonly url: string
  readonly active_org_id?: string | null
}

export interface Interface {
  readonly active: () => Effect.Effect<Account | undefined, Error>
  /** The configuration that an organisation gives to its members. */
  readonly config: (accountID: string, orgID: string) => Effect.Effect<object | undefined, Error>
  readonly token: (accountID: string) => Effect.Effect<string | undefined, Error>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Account") {}

/** An engine in which nobody is signed in. */
export const layer = Layer.succeed(Service, {
  active: () => Effect.undefined,
  config: () => Effect.undefined,
  token: () => Effect.undefined,
})

export const node = makeGlobalNode({ service: Service, layer, deps: [] })
