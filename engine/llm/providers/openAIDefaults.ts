/** What OpenAI's models are asked with unless the caller says otherwise. */
import { mergeProviderOptions } from "../mergeOptions.ts"
import type { ProviderOptions } from "../Options.ts"
import { present } from "../protocols/present.ts"
import type { RouteDefaults } from "../route/Route.ts"

export interface OpenAIOptions {
  readonly store?: boolean | undefined
  readonly promptCacheKey?: string | undefined
  readonly reasoningEffort?: string | undefined
  readonly reasoningSummary?: string | undefined
  readonly include?: ReadonlyArray<string> | undefined
  readonly textVerbosity?: string | undefined
  readonly serviceTier?: string | undefined
}

interface Flags {
  /** The language at hand knows how to ask for it. */
  readonly textVerbosity: boolean
}

export const openAIProviderOptions = (options: OpenAIOptions): ProviderOptions | undefined => {
  const openai = present(options)
  return Object.keys(openai).length > 0 ? { openai } : undefined
}

export const gpt5DefaultOptions = (modelID: string, { textVerbosity }: Flags): ProviderOptions | undefined => {
  const id = modelID.toLowerCase()
  if (!id.includes("gpt-5") || /gpt-5-(?:chat|pro)/.test(id)) return undefined
  const isTerse = textVerbosity && id.includes("gpt-5.") && !/codex|-chat/.test(id)
  return openAIProviderOptions({
    reasoningEffort: "medium",
    reasoningSummary: "auto",
    include: ["reasoning.encrypted_content"],
    textVerbosity: isTerse ? "low" : undefined,
  })
}

export const openAIDefaultOptions = (modelID: string, flags: Flags): ProviderOptions | undefined =>
  mergeProviderOptions(openAIProviderOptions({ store: false }), gpt5DefaultOptions(modelID, flags))

export const withOpenAIOptions = <Defaults extends RouteDefaults>(
  modelID: string,
  defaults: Defaults,
  flags: Flags,
) => ({
  ...defaults,
  providerOptions: mergeProviderOptions(openAIDefaultOptions(modelID, flags), defaults.providerOptions),
})
