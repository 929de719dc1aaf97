/*
 * Defines the request that a caller hands over, independent of provider, and how to derive a
 * changed one. Construction validates the fields, and `update` constructs anew, so a patched
 * request is checked like a fresh one.
 */
import { Schema } from "effect"
import { CachePolicy } from "./CachePolicy.ts"
import { SystemPart } from "./Content.ts"
import { Message } from "./Message.ts"
import { ModelSchema } from "./Model.ts"
import { GenerationOptions, HttpOptions, JsonObject, ProviderOptions } from "./Options.ts"
import { JsonSchema, ToolChoice, ToolDefinition } from "./Tool.ts"

export const ResponseFormat = Schema.Union([
  Schema.Struct({ type: Schema.tag("text") }),
  Schema.Struct({ type: Schema.tag("json"), schema: JsonSchema }),
  Schema.Struct({ type: Schema.tag("tool"), tool: ToolDefinition }),
])
export type ResponseFormat = typeof ResponseFormat.Type

type Input = ConstructorParameters<typeof LLMRequest>[0]
/**
 * Allows an explicit `undefined` for the model too, which `update` reads as "keep the present
 * one".
 */
type Patch = Partial<Omit<Input, "model">> & { readonly model?: Input["model"] | undefined }

/** One call of a model, described alike for every provider. */
export class LLMRequest extends Schema.Class<LLMRequest>("LLM.Request")({
  id: Schema.optional(Schema.String),
  model: ModelSchema,
  system: Schema.Array(SystemPart.schema),
  messages: Schema.Array(Message),
  tools: Schema.Array(ToolDefinition),
  toolChoice: Schema.optional(ToolChoice),
  generation: Schema.optional(GenerationOptions),
  providerOptions: Schema.optional(ProviderOptions),
  http: Schema.optional(HttpOptions),
  responseFormat: Schema.optional(ResponseFormat),
  cache: Schema.optional(CachePolicy),
  metadata: Schema.optional(JsonObject),
}) {
  static input(request: LLMRequest): Input {
    return { ...request }
  }

  /** A field that the patch names is replaced even by nothing, except for the model. */
  static update(request: LLMRequest, patch: Patch): LLMRequest {
    // Returning the same object lets callers compare by identity to see that nothing changed.
    if (Object.keys(patch).length === 0) return request
    // The order matters: the patch overrides the request, and `model` comes last so that an
    // `undefined` from the patch cannot erase it. With `{ cache: undefined }` the cache is
    // cleared.
    return new LLMRequest({ ...request, ...patch, model: patch.model ?? request.model })
  }
}
