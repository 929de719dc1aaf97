import * as Auth from "../Auth.ts"
import { type Credentials, sigV4 } from "../http/sigV4.ts"
import { ProviderID } from "../identifiers.ts"
import * as BedrockConverse from "../protocols/BedrockConverse.ts"
import type { RouteDefaults } from "../route/Route.ts"
import type { Facade } from "./Facade.ts"

export interface Input extends RouteDefaults {
  readonly apiKey?: string | undefined
  /** Where there is no key. */
  readonly credentials?: Credentials | undefined
  readonly region?: string | undefined
  readonly baseURL?: string | undefined
}

export const id = ProviderID.make("amazon-bedrock")

export const routes = [BedrockConverse.route] as const

export const bedrockBaseURL = (region: string): string => `https://bedrock-runtime.${region}.amazonaws.com`

export const configure = (input: Input = {}): Facade<Input> => {
  const { apiKey, credentials, region = credentials?.region ?? "us-east-1", baseURL, ...defaults } = input
  const route = BedrockConverse.route.with({
    ...defaults,
    provider: id,
    // An address of one's own doesn't name the region, but the signature has to.
    auth: apiKey ? Auth.bearer(apiKey) : sigV4(credentials, region),
    endpoint: { baseURL: baseURL ?? bedrockBaseURL(region) },
  })
  return { id, configure, model: (modelID) => route.model({ id: modelID }) }
}

export const provider = configure()
export const { model } = provider
