/** What the configuration needs to know of the user's hosted account. */
import { Context, Effect } from "effect"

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

/** Without an account service, nobody is signed in. */
export const Service = Context.Reference<Interface>("@tessaret/Account", {
  defaultValue: () => ({
    active: () => Effect.undefined,
    config: () => Effect.undefined,
    token: () => Effect.undefined,
  }),
})
