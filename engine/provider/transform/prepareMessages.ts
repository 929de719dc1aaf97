/** Prepares the messages of a request for the provider and the model that will answer it. */
import { isPlainRecord } from "../deepMerge.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import { applyCaching, needsMarkers } from "./cacheMarkers.ts"
import { type Message, type Messages, mapProviderOptions, type ProviderOptions } from "./Message.ts"
import { normalizeMessages } from "./normalizeMessages.ts"
import { sdkKey } from "./sdkKey.ts"
import { unsupportedParts } from "./unsupportedParts.ts"

type Model = ProviderV1.Model

/** Options were kept under the name of the provider; the client package looks for them elsewhere. */
const moveOptions =
  (from: string, to: string) =>
  (options: ProviderOptions): ProviderOptions => {
    if (!Object.hasOwn(options, from)) return options
    const { [from]: moved, ...others } = options
    return { ...others, [to]: moved }
  }

const withoutItemId =
  (key: string) =>
  (options: ProviderOptions): ProviderOptions => {
    const own = options[key]
    if (!isPlainRecord(own) || !("itemId" in own)) return options
    const { itemId: _, ...others } = own
    return { ...options, [key]: others }
  }

const storesItems = ["@ai-sdk/openai", "@ai-sdk/azure", "@ai-sdk/amazon-bedrock/mantle", "@ai-sdk/github-copilot"]

const transform = (given: Messages, model: Model, options: ProviderOptions): Messages => {
  const { npm } = model.api
  let messages = normalizeMessages(unsupportedParts(given, model), model)
  if (needsMarkers(model, options)) messages = applyCaching(messages, model)
  const key = sdkKey(npm)
  if (key && key !== model.providerID) messages = mapProviderOptions(messages, moveOptions(model.providerID, key))
  // What the provider doesn't store, it can't find again.
  if (key && options["store"] !== true && storesItems.includes(npm))
    messages = mapProviderOptions(messages, withoutItemId(key))
  return messages
}

/** `options` are the merged options of the call. Takes the messages of the SDK as well as those within it. */
export const message = <M extends { readonly role: Message["role"] }>(
  messages: ReadonlyArray<M>,
  model: Model,
  options: Readonly<Record<string, unknown>> = {},
): Array<M> => transform(messages as unknown as Messages, model, options) as unknown as Array<M>
