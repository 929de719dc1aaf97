/**
 * Adapts requests to the provider and the model that will answer them. The names are those of the request's parts:
 * `ProviderTransform.message(messages, model, options)`.
 */
export { options, providerOptions, smallOptions } from "./callOptions.ts"
export { reasoningVariants } from "./declaredVariants.ts"
export { isKimiFamily } from "./isKimiFamily.ts"
export { message } from "./prepareMessages.ts"
export { maxOutputTokens, OUTPUT_TOKEN_MAX } from "./outputLimit.ts"
export { temperature, topK, topP } from "./sampling.ts"
export { sdkKey } from "./sdkKey.ts"
export { sanitizeOpenAISchema, schema } from "./toolSchema.ts"
export { variants } from "./variants.ts"
