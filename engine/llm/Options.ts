/** The settings that a route, a model and a request can each bring to a call. */
import { Schema } from "effect"

export const JsonObject = Schema.Record(Schema.String, Schema.Unknown)
export type JsonObject = typeof JsonObject.Type

export const isRecord = (value: unknown): value is JsonObject =>
  typeof value === "object" && value !== null && !Array.isArray(value)

/** Each protocol reads the options under its provider's key: `{ openai: { store: false } }`. */
export const ProviderOptions = Schema.Record(Schema.String, JsonObject)
export type ProviderOptions = typeof ProviderOptions.Type

const Texts = Schema.Record(Schema.String, Schema.String)

/** Laid over the HTTP request that a route sends. */
export class HttpOptions extends Schema.Class<HttpOptions>("LLM.HttpOptions")({
  body: Schema.optional(JsonObject),
  headers: Schema.optional(Texts),
  query: Schema.optional(Texts),
}) {}

export class GenerationOptions extends Schema.Class<GenerationOptions>("LLM.GenerationOptions")({
  maxTokens: Schema.optional(Schema.Finite),
  temperature: Schema.optional(Schema.Finite),
  topP: Schema.optional(Schema.Finite),
  topK: Schema.optional(Schema.Finite),
  frequencyPenalty: Schema.optional(Schema.Finite),
  presencePenalty: Schema.optional(Schema.Finite),
  seed: Schema.optional(Schema.Finite),
  stop: Schema.optional(Schema.Array(Schema.String)),
}) {}

/** From the least effort to the most. Some protocols know no "max". */
export const ReasoningEfforts = ["none", "minimal", "low", "medium", "high", "xhigh", "max"] as const

export const TextVerbosity = Schema.Literals(["low", "medium", "high"])
export type TextVerbosity = typeof TextVerbosity.Type
