/** What messages and system instructions are made of. */
import { Schema } from "effect"
import { CacheHint } from "./CachePolicy.ts"
import { JsonObject } from "./Options.ts"
import { ToolResultValue } from "./ToolOutput.ts"

/**
 * What a protocol wants back when the same content is sent again, such as signatures. Each writes and reads under its own
 * key, and nobody else looks into it.
 */
export const ProviderMetadata = Schema.Record(Schema.String, JsonObject)
export type ProviderMetadata = typeof ProviderMetadata.Type

const metadata = { metadata: Schema.optional(JsonObject) }
const providerMetadata = { providerMetadata: Schema.optional(ProviderMetadata) }
const cache = { cache: Schema.optional(CacheHint) }

/** One, several or none. */
export const listOf = <A extends object>(
  input: string | A | ReadonlyArray<A> | undefined,
  fromText: (text: string) => A,
): ReadonlyArray<A> => {
  if (input === undefined) return []
  if (typeof input === "string") return [fromText(input)]
  return isList(input) ? [...input] : [input]
}

const isList = <A>(input: A | ReadonlyArray<A>): input is ReadonlyArray<A> => Array.isArray(input)

const systemPartSchema = Schema.Struct({
  type: Schema.tag("text"),
  text: Schema.String,
  ...cache,
  ...metadata,
}).annotate({ identifier: "LLM.SystemPart" })
export type SystemPart = typeof systemPartSchema.Type

export const SystemPart = {
  schema: systemPartSchema,
  make: (text: string): SystemPart => systemPartSchema.make({ text }),
  content: (input?: string | SystemPart | ReadonlyArray<SystemPart>): ReadonlyArray<SystemPart> =>
    listOf(input, SystemPart.make),
}

export const TextPart = Schema.Struct({
  type: Schema.tag("text"),
  text: Schema.String,
  ...cache,
  ...metadata,
  ...providerMetadata,
}).annotate({ identifier: "LLM.Content.Text" })
export type TextPart = typeof TextPart.Type

export const MediaPart = Schema.Struct({
  type: Schema.tag("media"),
  mediaType: Schema.String,
  /** Base64, a data URL of it, or the bytes. */
  data: Schema.Union([Schema.String, Schema.Uint8Array]),
  filename: Schema.optional(Schema.String),
  ...metadata,
}).annotate({ identifier: "LLM.Content.Media" })
export type MediaPart = typeof MediaPart.Type

export const ToolCallPart = Schema.Struct({
  type: Schema.tag("tool-call"),
  id: Schema.String,
  name: Schema.String,
  input: Schema.Unknown,
  /** The provider has run the tool itself. */
  providerExecuted: Schema.optional(Schema.Boolean),
  ...metadata,
  ...providerMetadata,
}).annotate({ identifier: "LLM.Content.ToolCall" })
export type ToolCallPart = typeof ToolCallPart.Type

const toolResultPartSchema = Schema.Struct({
  type: Schema.tag("tool-result"),
  /** That of the call. */
  id: Schema.String,
  name: Schema.String,
  result: ToolResultValue.schema,
  providerExecuted: Schema.optional(Schema.Boolean),
  ...cache,
  ...metadata,
  ...providerMetadata,
}).annotate({ identifier: "LLM.Content.ToolResult" })
export type ToolResultPart = typeof toolResultPartSchema.Type

export interface ToolResultInput extends Omit<ToolResultPart, "type" | "result"> {
  readonly result: unknown
  readonly resultType?: ToolResultValue["type"] | undefined
}

export const ToolResultPart = {
  schema: toolResultPartSchema,
  make: ({ result, resultType, ...rest }: ToolResultInput): ToolResultPart =>
    toolResultPartSchema.make({ ...rest, result: ToolResultValue.make(result, resultType) }),
}

export const ReasoningPart = Schema.Struct({
  type: Schema.tag("reasoning"),
  text: Schema.String,
  /** A signature or the reasoning itself, sealed, which the provider wants back. */
  encrypted: Schema.optional(Schema.String),
  ...metadata,
  ...providerMetadata,
}).annotate({ identifier: "LLM.Content.Reasoning" })
export type ReasoningPart = typeof ReasoningPart.Type

export const ContentPart = Schema.Union([TextPart, MediaPart, ToolCallPart, toolResultPartSchema, ReasoningPart])
export type ContentPart = typeof ContentPart.Type
