/** Which calls the engine's own client takes. */
import type * as ProviderV1 from "../ProviderV1.ts"
import type { NativeCall } from "./NativeCall.ts"

export interface Unsupported {
  readonly type: "unsupported"
  readonly reason: string
}

export interface Supported {
  readonly type: "supported"
  readonly apiKey: string
  readonly baseURL?: string | undefined
}

export const unsupported = (reason: string): Unsupported => ({ type: "unsupported", reason })

const packages = ["@ai-sdk/openai", "@ai-sdk/openai-compatible", "@ai-sdk/anthropic"]

const text = (value: unknown) => (typeof value === "string" ? value : undefined)

/** Logins bring one of their own, which sees to the account's authorisation. */
export const fetchOf = ({ options }: ProviderV1.Info) =>
  typeof options["fetch"] === "function" ? (options["fetch"] as typeof fetch) : undefined

export const status = ({
  model,
  provider,
  auth,
}: Pick<NativeCall, "model" | "provider" | "auth">): Supported | Unsupported => {
  const { id, options, key } = provider
  if (!/^(?:openai$|anthropic$|tessaret)/.test(id)) return unsupported("provider is not openai, tessaret, or anthropic")
  if (!packages.includes(model.api.npm)) {
    return unsupported("provider package is not OpenAI, OpenAI-compatible, or Anthropic")
  }
  if (auth?.type === "oauth" && !(id === "openai" && fetchOf(provider))) {
    return unsupported("OAuth auth requires a provider fetch override")
  }
  const apiKey = text(options["apiKey"]) ?? key
  if (!apiKey) return unsupported("API key is not configured")
  return { type: "supported", apiKey, baseURL: text(options["baseURL"]) }
}
