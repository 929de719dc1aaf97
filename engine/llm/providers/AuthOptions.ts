/** What the user has said of a provider's credentials, or the variables that may hold them. */
import * as Auth from "../Auth.ts"

export interface AuthOptions {
  readonly apiKey?: string | undefined
  /** In place of a key. */
  readonly auth?: Auth.LLMAuth | undefined
}

export const credential = (apiKey: string | undefined, ...variables: ReadonlyArray<string>): Auth.LLMCredential =>
  variables.reduce((found, name) => found.orElse(Auth.config(name)), Auth.optional(apiKey, "apiKey"))

export const bearer = ({ apiKey, auth }: AuthOptions, variables: string | ReadonlyArray<string> = []): Auth.LLMAuth =>
  auth ?? credential(apiKey, ...[variables].flat()).bearer()

export const header = ({ apiKey, auth }: AuthOptions, name: string, variable: string): Auth.LLMAuth =>
  auth ?? credential(apiKey, variable).header(name)
