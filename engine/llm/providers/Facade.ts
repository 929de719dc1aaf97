/** How a provider is used: `OpenAI.configure({ apiKey }).model("gpt-5.2")`. */
import type { ProviderID } from "../identifiers.ts"
import type { Model } from "../Model.ts"
import type { RouteDefaults } from "../route/Route.ts"
import type { AuthOptions } from "./AuthOptions.ts"

/** Whatever isn't a connection's own goes to each request. */
export interface Connection extends AuthOptions, RouteDefaults {
  readonly baseURL?: string | undefined
}

type Choose = (modelID: string) => Model

export interface Facade<Input> {
  readonly id: ProviderID
  readonly model: Choose
  /** Begins anew: nothing of the facade at hand is carried over. */
  readonly configure: (input?: Input) => Facade<Input>
}
