/** How a provider is used: `OpenAI.configure({ apiKey }).model("gpt-5.2")`. */
import type { ProviderID } from "../identifiers.ts"
import type { Model } from "../Model.ts"
import type { Route, RouteDefaults } from "../route/Route.ts"
import * as AuthOptions from "./AuthOptions.ts"

/** Whatever isn't a connection's own goes to each request. */
export interface Connection extends AuthOptions.AuthOptions, RouteDefaults {
  readonly baseURL?: string | undefined
}

type Choose = (modelID: string) => Model

export interface Facade<Input> {
  readonly id: ProviderID
  readonly model: Choose
  /** Begins anew: nothing of the facade at hand is carried over. */
  readonly configure: (input?: Input) => Facade<Input>
}

/** For a provider with one route, which wants its key in a header of its own. */
export const withKeyIn = (header: string, variable: string, id: ProviderID, route: Route) => {
  const configure = ({ apiKey, auth, baseURL, ...defaults }: Connection = {}): Facade<Connection> => {
    const credentials = AuthOptions.header({ apiKey, auth }, header, variable)
    const connected = route.with({ ...defaults, auth: credentials, endpoint: { baseURL } })
    return { id, configure, model: (modelID) => connected.model({ id: modelID }) }
  }
  return configure
}
