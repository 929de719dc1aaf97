import { Effect, Schema } from "effect"
import { HttpClient } from "effect/http"
import { httpClient } from "../../foundation/service/LayerNodePlatform.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { PositiveInt } from "../../foundation/wholeNumbers.ts"
import { callWebSearch } from "../web/callWebSearch.ts"
import { exaCall, parallelCall, providerFor } from "../web/WebSearchProvider.ts"
import { NO_RESULTS, Parameters } from "../WebSearchTool.ts"
import * as RunnerTool from "./RunnerTool.ts"
import * as ToolAccess from "./ToolAccess.ts"
import * as ToolRegistry from "./ToolRegistry.ts"
import * as WebSearchConfig from "./WebSearchConfig.ts"

export const name = "websearch"

export const MAX_NUM_RESULTS = 20
export const MAX_CONTEXT_CHARACTERS = 50_000
export const MAX_RESPONSE_BYTES = 256 * 1024

const upTo = (most: number) => PositiveInt.check(Schema.isLessThanOrEqualTo(most))

export const Input = Schema.Struct({
  ...Parameters.fields,
  numResults: Schema.optional(upTo(MAX_NUM_RESULTS)).annotate({
    description: `Number of search results to return (default: 8, at most ${MAX_NUM_RESULTS})`,
  }),
  contextMaxCharacters: Schema.optional(upTo(MAX_CONTEXT_CHARACTERS)).annotate({
    description: `Maximum characters for the context string prepared for the model (default: 10000, at most ${MAX_CONTEXT_CHARACTERS})`,
  }),
})

export const Output = Schema.Struct({ provider: Schema.Literals(["exa", "parallel"]), text: Schema.String })

export const description = `Search the web through the session's local web search provider for information beyond your knowledge cutoff. This is a provider-independent local tool backed by Exa or Parallel, separate from web search tools hosted by model providers. Optional controls are the result count, live crawling, search type and maximum context characters. The current year is ${new Date().getFullYear()}: use it when you search for recent events.`

const make = Effect.gen(function* () {
  const access = yield* ToolAccess.Service
  const config = yield* WebSearchConfig.Service
  const http = yield* HttpClient.HttpClient
  return RunnerTool.make({
    description,
    input: Input,
    output: Output,
    toModelOutput: (_, { text }: typeof Output.Type) => [{ type: "text", text }],
    execute: Effect.fnUntraced(
      function* (input, context) {
        const { sessionID } = context
        const provider = providerFor(sessionID, config)
        const metadata = { ...input, provider }
        yield* access.ask(context, { action: name, resources: [input.query], save: ["*"], metadata })
        const call =
          provider === "exa"
            ? exaCall(input, config.exaApiKey)
            : parallelCall(input, { sessionID, key: config.parallelApiKey })
        return { provider, text: (yield* callWebSearch(http, call, MAX_RESPONSE_BYTES)) ?? NO_RESULTS }
      },
      (work, { query }) => ToolAccess.orFail(work, `Unable to search the web for ${query}`),
    ),
  })
})

export const node = makeLocationNode({
  name: "tool/websearch",
  layer: ToolRegistry.offering(name, make),
  deps: [ToolRegistry.node, ToolAccess.node, WebSearchConfig.node, httpClient],
})
