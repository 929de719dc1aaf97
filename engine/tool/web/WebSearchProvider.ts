/** The services that search the web for models, and how each is asked. */
import { Redacted } from "effect"
import { InstallationVersion } from "../../foundation/environment/InstallationVersion.ts"
import * as Hash from "../../foundation/lock/Hash.ts"
import { conceal } from "../../foundation/log/secrets.ts"

export type WebSearchProvider = "exa" | "parallel"

export interface SearchInput {
  readonly query: string
  readonly numResults?: number | undefined
  readonly livecrawl?: "fallback" | "preferred" | undefined
  readonly type?: "auto" | "fast" | "deep" | undefined
  readonly contextMaxCharacters?: number | undefined
}

export interface Asker {
  readonly sessionID: string
  readonly model?: string | undefined
  readonly key: string | undefined
}

export interface SearchCall {
  readonly endpoint: string
  /** Some take their key in the address. */
  readonly urlParams?: Readonly<Record<string, Redacted.Redacted>>
  readonly headers?: Readonly<Record<string, string>>
  readonly tool: string
  readonly arguments: Readonly<Record<string, unknown>>
}

/** A key of the user's, which no log may show. */
export const keyFrom = (name: string): string | undefined => {
  const key = process.env[name] || undefined
  conceal(key)
  return key
}

export const webSearchProviderLabel = (provider: string): string =>
  ({ exa: "Exa Web Search", parallel: "Parallel Web Search" })[provider] ?? "Web Search"

/** The one that the user has chosen. */
export const chosenProvider = (): WebSearchProvider | undefined => {
  const chosen = process.env["TESSARET_WEBSEARCH_PROVIDER"]
  return chosen === "exa" || chosen === "parallel" ? chosen : undefined
}

interface Choice {
  readonly provider: WebSearchProvider | undefined
  readonly enableExa: boolean
  readonly enableParallel: boolean
}

/** A session keeps to one service, unless the user chooses another. */
export const providerFor = (sessionID: string, { provider, enableExa, enableParallel }: Choice): WebSearchProvider => {
  if (provider) return provider
  if (enableParallel) return "parallel"
  if (enableExa) return "exa"
  return Number.parseInt(Hash.fast(sessionID).slice(-1), 16) % 2 === 0 ? "exa" : "parallel"
}

export const selectWebSearchProvider = (sessionID: string, flags: Omit<Choice, "provider">): WebSearchProvider =>
  providerFor(sessionID, { ...flags, provider: chosenProvider() })

export const exaCall = (input: SearchInput, key: string | undefined): SearchCall => {
  const { query, type = "auto", numResults, livecrawl = "fallback", contextMaxCharacters } = input
  return {
    endpoint: "https://mcp.exa.ai/mcp",
    ...(key && { urlParams: { exaApiKey: Redacted.make(key) } }),
    tool: "web_search_exa",
    arguments: {
      ...{ query, type, numResults: numResults || 8, livecrawl },
      ...(contextMaxCharacters !== undefined && { contextMaxCharacters }),
    },
  }
}

export const parallelCall = ({ query }: SearchInput, { sessionID, model, key }: Asker): SearchCall => ({
  endpoint: "https://search.parallel.ai/mcp",
  headers: { "User-Agent": `tessaret/${InstallationVersion}`, ...(key && { Authorization: `Bearer ${key}` }) },
  tool: "web_search",
  arguments: {
    ...{ objective: query, search_queries: [query], session_id: sessionID },
    ...(model !== undefined && { model_name: model }),
  },
})
