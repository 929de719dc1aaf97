/** Asks a model through the engine's own client in place of the model SDK, for the few providers that it knows well. */
import { Effect, Layer, Stream } from "effect"
import { providerFetch } from "../../foundation/network/providerFetch.ts"
import * as RequestExecutor from "../../llm/http/RequestExecutor.ts"
import type { LLMEvent } from "../../llm/LLMEvent.ts"
import { LLMRequest } from "../../llm/LLMRequest.ts"
import * as LLMClient from "../../llm/route/LLMClient.ts"
import * as Tool from "../../llm/tools/Tool.ts"
import { refusingPages } from "./refusingPages.ts"
import type * as Sdk from "../transform/Message.ts"
import * as ProviderTransform from "../transform/ProviderTransform.ts"
import type { NativeCall } from "./NativeCall.ts"
import * as LLMNative from "./LLMNative.ts"
import { hasOnlyPictures } from "./convertMessages.ts"
import { nativeOptions } from "./nativeOptions.ts"
import { fetchOf, status, type Supported, type Unsupported, unsupported } from "./nativeStatus.ts"
import { nativeTools, repaired } from "./nativeTools.ts"
import { withTools } from "./withTools.ts"

export type { NativeCall } from "./NativeCall.ts"
export { status } from "./nativeStatus.ts"
export { nativeTools } from "./nativeTools.ts"

/** For callers that have none yet. */
export const client: Effect.Effect<LLMClient.Interface> = Effect.provide(
  LLMClient.Service,
  Layer.provide(LLMClient.layer, RequestExecutor.fetchLayer),
)

const stringsIn = (value: unknown): Readonly<Record<string, string>> =>
  Object.fromEntries(
    Object.entries({ ...(value as object | undefined) }).filter(
      (entry): entry is [string, string] => typeof entry[1] === "string",
    ),
  )

/** Absent if part of the call would get lost on the way. */
const requestFor = (input: NativeCall, { apiKey, baseURL }: Supported): LLMRequest | undefined => {
  const { model, provider, toolChoice, providerOptions: given = {}, headers } = input
  const messages = ProviderTransform.message(input.messages, model, given)
  const options = nativeOptions(model.api.npm, ProviderTransform.providerOptions(model, given), {
    temperature: input.temperature,
    topP: input.topP,
    topK: input.topK,
    maxTokens: input.maxOutputTokens,
  })
  // Only the model SDK's clients fill in what an address leaves open.
  const isOpen = (baseURL ?? model.api.url).includes("${")
  if (!options || isOpen || !hasOnlyPictures(messages as unknown as Sdk.Messages)) return undefined
  return LLMNative.request({
    model,
    apiKey,
    baseURL,
    headers: { ...stringsIn(provider.options["headers"]), ...headers },
    messages,
    toolChoice,
    ...options,
  })
}

export type Result = Unsupported | (Supported & { readonly stream: Stream.Stream<LLMEvent, unknown> })

export const stream = (input: NativeCall): Result => {
  const found = status(input)
  if (found.type === "unsupported") return found
  const request = requestFor(input, found)
  if (!request) return unsupported("the call holds files or options that only the model SDK can send")
  const { provider, repair, llmClient, retries = 0 } = input
  const tools = nativeTools(input.tools, input)
  const offered = Tool.toDefinitions(tools).filter(({ name }) => name !== repair?.tool)
  const asked = LLMRequest.update(request, {
    tools: offered,
    toolChoice: offered.length > 0 ? request.toolChoice : undefined,
  })
  const { timeout, headerTimeout, chunkTimeout } = provider.options
  const answer = llmClient
    .stream(asked)
    .pipe(
      Stream.provideService(RequestExecutor.CurrentFetch, refusingPages(fetchOf(provider) ?? providerFetch)),
      Stream.provideService(RequestExecutor.CurrentLimits, { timeout, headerTimeout, chunkTimeout }),
      Stream.provideService(RequestExecutor.CurrentRetries, retries),
    )
  return { ...found, stream: withTools(answer, tools, repaired(input)) }
}
