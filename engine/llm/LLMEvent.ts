/**
 * What a model call streams, whoever the provider is: steps that hold blocks of text, blocks of reasoning and tool calls,
 * and a finish after the last of them.
 */
import { Schema } from "effect"
import { ProviderMetadata } from "./Content.ts"
import { ContentBlockID, ToolCallID } from "./identifiers.ts"
import { ProviderFailureClassification } from "./LLMError.ts"
import { ToolOutput, ToolResultValue } from "./ToolOutput.ts"
import { Usage } from "./Usage.ts"

/**
 * A closed set: decoding refuses any other word, so a provider's own reason has to be turned into
 * one of these before it gets here.
 */
export const FinishReason = Schema.Literals(["stop", "length", "tool-calls", "content-filter", "error", "unknown"])
export type FinishReason = typeof FinishReason.Type

/** "text-delta" becomes "TextDelta". */
const nameOf = (type: string) => type.replace(/(?:^|-)(\w)/g, (_, first: string) => first.toUpperCase())

/**
 * The `const` type parameters keep the tag a literal, which is what lets a check of `type` narrow
 * the union. The identifier is derived from the tag, so `tool-input-start` is annotated as
 * `LLM.Event.ToolInputStart`.
 */
const event = <const Type extends string, const Fields extends Schema.Struct.Fields>(type: Type, fields: Fields) =>
  Schema.Struct({ type: Schema.tag(type), ...fields }).annotate({ identifier: `LLM.Event.${nameOf(type)}` })

const providerMetadata = { providerMetadata: Schema.optional(ProviderMetadata) }
/**
 * Start, delta and end repeat the id of their block, so pieces can be joined when blocks
 * interleave. The id has to be read together with the kind of event, since a text and a reasoning
 * block may share one.
 */
const block = { id: ContentBlockID, ...providerMetadata }
const tool = { id: ToolCallID, name: Schema.String }
const providerExecuted = { providerExecuted: Schema.optional(Schema.Boolean) }
/**
 * Used by the end of a step and by the end of the call, so usage may be reported at either; only
 * the step adds its index.
 */
const end = { reason: FinishReason, usage: Schema.optional(Usage), ...providerMetadata }

/**
 * The one table from which the types, constructors, guards and union schema below are derived. A
 * new entry reaches all of them by itself, except for the named type aliases. Its key is the name
 * in code and its tag the name on the wire: `toolCall` stands for `tool-call`.
 */
const records = {
  stepStart: event("step-start", { index: Schema.Finite }),
  textStart: event("text-start", block),
  textDelta: event("text-delta", { ...block, text: Schema.String }),
  textEnd: event("text-end", block),
  reasoningStart: event("reasoning-start", block),
  reasoningDelta: event("reasoning-delta", { ...block, text: Schema.String }),
  reasoningEnd: event("reasoning-end", block),
  toolInputStart: event("tool-input-start", { ...tool, ...providerMetadata }),
  /** `text` is a piece of the arguments. */
  toolInputDelta: event("tool-input-delta", { ...tool, text: Schema.String }),
  toolInputEnd: event("tool-input-end", { ...tool, ...providerMetadata }),
  toolCall: event("tool-call", {
    ...tool,
    input: Schema.Unknown,
    ...providerExecuted,
    ...providerMetadata,
  }),
  toolResult: event("tool-result", {
    ...tool,
    result: ToolResultValue.schema,
    output: Schema.optional(ToolOutput.schema),
    ...providerExecuted,
    ...providerMetadata,
  }),
  toolError: event("tool-error", {
    ...tool,
    message: Schema.String,
    error: Schema.optional(Schema.Unknown),
    ...providerMetadata,
  }),
  stepFinish: event("step-finish", { index: Schema.Finite, ...end }),
  finish: event("finish", end),
  /** The provider reports a failure within a stream that is sound otherwise. */
  providerError: event("provider-error", {
    message: Schema.String,
    classification: Schema.optional(ProviderFailureClassification),
    retryable: Schema.optional(Schema.Boolean),
    ...providerMetadata,
  }),
}

type Records = typeof records
type Name = keyof Records
/**
 * Given several names, this yields the union of their events, which is how `LLMEvent` comes to
 * cover the whole table.
 */
export type EventOf<N extends Name> = Records[N]["Type"]
export type LLMEvent = EventOf<Name>

export type StepStart = EventOf<"stepStart">
export type TextStart = EventOf<"textStart">
export type TextDelta = EventOf<"textDelta">
export type TextEnd = EventOf<"textEnd">
export type ReasoningStart = EventOf<"reasoningStart">
export type ReasoningDelta = EventOf<"reasoningDelta">
export type ReasoningEnd = EventOf<"reasoningEnd">
export type ToolInputStart = EventOf<"toolInputStart">
export type ToolInputDelta = EventOf<"toolInputDelta">
export type ToolInputEnd = EventOf<"toolInputEnd">
export type ToolCall = EventOf<"toolCall">
export type ToolResult = EventOf<"toolResult">
export type ToolError = EventOf<"toolError">
export type StepFinish = EventOf<"stepFinish">
export type Finish = EventOf<"finish">
export type ProviderErrorEvent = EventOf<"providerError">

/** Plain ids will do, and plain counts for the usage. */
type Input<Event> = {
  /**
   * Drops `type`, since the constructor supplies it, and keeps optional fields optional. A field
   * counts as usage by its type, not its key: whatever fits `Usage | undefined` accepts the
   * constructor's plain input instead.
   */
  [Key in keyof Event as Key extends "type" ? never : Key]: Key extends "id"
    ? string
    : Event[Key] extends Usage | undefined
      ? ConstructorParameters<typeof Usage>[0]
      : Event[Key]
}

/**
 * `Object.keys` is typed as plain strings; the cast holds because `records` is a literal with no
 * further keys.
 */
const names = Object.keys(records) as ReadonlyArray<Name>
/**
 * Builds an object with the keys of `records`, passing each entry's tag as read from its schema:
 * under `textDelta`, `value` receives "text-delta". The result is cast to `A` unchecked, so the
 * caller's type has to match what `value` returns.
 */
const forEach = <A>(value: (type: LLMEvent["type"]) => unknown): A =>
  Object.fromEntries(names.map((name) => [name, value(records[name].fields.type.schema.literal)])) as A

type Constructors = { readonly [N in Name]: (input: Input<EventOf<N>>) => EventOf<N> }
type Guards = { readonly [N in Name]: (event: LLMEvent) => event is EventOf<N> }

/** Events come by the thousand, so only what is more than a plain value gets checked. */
const constructors = forEach<Constructors>(
  (type) => (input: { readonly usage?: ConstructorParameters<typeof Usage>[0] }) =>
    input.usage ? { type, ...input, usage: Usage.from(input.usage) } : { type, ...input },
)

/**
 * Compares the tag alone. This narrows a value that is already an event, but does not validate
 * unknown data; `LLMEvent.schema` does that.
 */
const guards = forEach<Guards>((type) => (event: LLMEvent) => event.type === type)

/**
 * Shares its name with the type, so one import serves both. The constructors are spread beside
 * `schema` and `is`, so no entry of `records` may take either name: the one would replace the
 * schema, the other would be lost.
 */
export const LLMEvent = {
  schema: Schema.Union(names.map((name) => records[name])) as Schema.Codec<
    LLMEvent,
    Schema.Codec.Encoded<Records[Name]>
  >,
  ...constructors,
  is: guards,
}
