import { Effect, Schema } from "effect"
import { HttpClient } from "effect/http"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import { waitForAbort } from "../foundation/process/waitForAbort.ts"
import { text } from "../prompt/text.ts"
import * as Tool from "./Tool.ts"
import { callWebSearch } from "./web/callWebSearch.ts"
import {
  exaCall,
  keyFrom,
  parallelCall,
  selectWebSearchProvider,
  webSearchProviderLabel,
} from "./web/WebSearchProvider.ts"

export const Parameters = Schema.Struct({
  query: Schema.String.annotate({ description: "Websearch query" }),
  numResults: Schema.optional(Schema.Finite).annotate({
    description: "Number of search results to return (default: 8)",
  }),
  livecrawl: Schema.optional(Schema.Literals(["fallback", "preferred"])).annotate({
    description:
      "Live crawl mode - 'fallback': use live crawling as backup if cached content is unavailable, 'preferred': prioritize live crawling (default: 'fallback')",
  }),
  type: Schema.optional(Schema.Literals(["auto", "fast", "deep"])).annotate({
    description: "Search type - 'auto': balanced search (default), 'fast': quick results, 'deep': comprehensive search",
  }),
  contextMaxCharacters: Schema.optional(Schema.Finite).annotate({
    description: "Maximum characters for the context string prepared for the model (default: 10000)",
  }),
})

export const NO_RESULTS = "No search results found. Please try a different query."

export const webSearchModelName = (extra: Tool.Extra | undefined): string | undefined => {
  const { api, id } = extra?.model ?? {}
  return (api?.id ?? id)?.slice(0, 100)
}

export const WebSearchTool = Tool.define(
  "websearch",
  Effect.gen(function* () {
    const http = yield* HttpClient.HttpClient
    const flags = yield* RuntimeFlags.Service
    const exaKey = keyFrom("EXA_API_KEY")
    const description = text("tools/websearch")

    return Tool.info({
      /** An engine may run into the next year. */
      get description() {
        return description.replaceAll("{{year}}", `${new Date().getFullYear()}`)
      },
      parameters: Parameters,
      execute: Effect.fnUntraced(function* (input, { sessionID, extra, abort, metadata, ask }) {
        const { query, numResults, livecrawl, type, contextMaxCharacters } = input
        const provider = selectWebSearchProvider(sessionID, flags)
        const label = webSearchProviderLabel(provider)
        yield* metadata({ title: `${label} "${query}"`, metadata: { provider } })
        yield* ask({
          permission: "websearch",
          patterns: [query],
          always: ["*"],
          metadata: { query, numResults, livecrawl, type, contextMaxCharacters, provider },
        })
        const call =
          provider === "exa"
            ? exaCall(input, exaKey)
            : parallelCall(input, { sessionID, model: webSearchModelName(extra), key: keyFrom("PARALLEL_API_KEY") })
        const found = yield* Effect.raceFirst(callWebSearch(http, call), waitForAbort(abort))
        return {
          title: `${label}: ${query}`,
          output: found ?? NO_RESULTS,
          metadata: { provider },
        }
      }),
    })
  }),
)
