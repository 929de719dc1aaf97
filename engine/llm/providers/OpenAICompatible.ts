/** Any address that speaks chat completions, and some providers that have one. */
import { sse } from "../http/Framing.ts"
import { ProviderID } from "../identifiers.ts"
import * as OpenAIChat from "../protocols/OpenAIChat.ts"
import * as Endpoint from "../route/Endpoint.ts"
import * as Route from "../route/Route.ts"
import * as AuthOptions from "./AuthOptions.ts"
import type { Connection, Facade } from "./Facade.ts"
import { type Profile, profiles } from "./profiles.ts"

export interface Input extends Connection {
  readonly provider?: string | undefined
}

export const id = ProviderID.make("openai-compatible")

export const route = Route.make({
  id: "openai-compatible-chat",
  protocol: OpenAIChat.protocol,
  endpoint: Endpoint.path(OpenAIChat.PATH),
  framing: sse,
})
export const routes = [route] as const

export const configure = (input: Input = {}): Facade<Input> => {
  const { provider: owner = id, apiKey, auth, baseURL, ...defaults } = input
  const own = route.with({
    ...defaults,
    provider: owner,
    auth: AuthOptions.bearer({ apiKey, auth }),
    endpoint: { baseURL },
  })
  return { id: ProviderID.make(owner), configure, model: (modelID) => own.model({ id: modelID }) }
}

export const provider = { id, configure } as const

export const define = (profile: Profile): Facade<Input> => {
  const configureProfile = (input: Input = {}): Facade<Input> => ({
    ...configure({ ...input, baseURL: input.baseURL ?? profile.baseURL, provider: profile.provider }),
    configure: configureProfile,
  })
  return configureProfile()
}

export const baseten = define(profiles.baseten)
export const cerebras = define(profiles.cerebras)
export const deepinfra = define(profiles.deepinfra)
export const deepseek = define(profiles.deepseek)
export const fireworks = define(profiles.fireworks)
export const groq = define(profiles.groq)
export const togetherai = define(profiles.togetherai)
