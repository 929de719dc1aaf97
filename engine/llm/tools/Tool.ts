/** Tools that models call, written against typed schemas or plain JSON Schema. */
import { Effect, Schema } from "effect"
import { ToolFailure } from "../LLMError.ts"
import type { JsonSchema } from "../Tool.ts"
import { ToolDefinition } from "../Tool.ts"
import { type ToolContent, ToolOutput, ToolResultValue } from "../ToolOutput.ts"

export interface ToolContext {
  /** That of the call. */
  readonly id: string
}

/**
 * Carries the decoded input and the output as execute returned it, before encoding, so both
 * projections work with the tool's own types.
 */
export interface Projected<Input, Output> extends ToolContext {
  readonly input: Input
  readonly output: Output
}

interface Common<Input, Output> {
  readonly description: string
  /** Absent if somebody else runs the tool. */
  readonly execute?: ((input: Input, context: ToolContext) => Effect.Effect<Output, ToolFailure>) | undefined
  /** What the model is shown of an output. */
  readonly toModelOutput?: ((result: Projected<Input, Output>) => ReadonlyArray<ToolContent>) | undefined
  /** What machines are given of an output. */
  readonly toStructuredOutput?: ((result: Projected<Input, Output>) => unknown) | undefined
}

/**
 * The codecs do double duty: they check values at run time, and the schemas shown to the model are
 * derived from them.
 */
export interface TypedConfig<Input, Output> extends Common<Input, Output> {
  readonly parameters: Schema.Codec<Input, unknown>
  readonly success: Schema.Codec<Output, unknown>
}

/** Values pass through as they are. */
export interface JsonConfig extends Common<unknown, unknown> {
  readonly jsonSchema: JsonSchema
  readonly outputSchema?: JsonSchema | undefined
}

/**
 * The defaults of any let tools with different inputs and outputs stand together in one ToolSet.
 */
export interface Tool<Input = any, Output = any> extends Common<Input, Output> {
  readonly parameters: Schema.Codec<Input, unknown>
  readonly success: Schema.Codec<Output, unknown>
  readonly _decode: (input: unknown) => Effect.Effect<Input, ToolFailure>
  readonly _encode: (output: Output) => Effect.Effect<unknown, ToolFailure>
  readonly _project: (result: Projected<Input, Output>, encoded: unknown) => ToolOutput
  /** Its output is the result itself: nobody has said what the model should see of it. */
  readonly _legacyResult: boolean
  /** Without a name, which it gets from the tools that it stands among. */
  readonly _definition: ToolDefinition
}

export type ToolSet = Readonly<Record<string, Tool>>

/** References stay inside of it. */
export const schemaOf = (schema: Schema.Codec<any, unknown>): JsonSchema => {
  // The document keeps named definitions apart from the root. They are put back under $defs, so
  // that the result is one self-contained schema, and the key is left out if there are none.
  const { schema: root, definitions } = Schema.toJsonSchemaDocument(schema)
  return Object.keys(definitions).length > 0 ? { ...root, $defs: definitions } : { ...root }
}

/**
 * Turns a schema error into a ToolFailure, the failure that dispatch answers to the model. The
 * label tells which side was wrong, as in "Invalid tool input: Expected string", and the schema
 * error is kept beside the message.
 */
const failing =
  (what: string) =>
  <A>(effect: Effect.Effect<A, Schema.SchemaError>): Effect.Effect<A, ToolFailure> =>
    Effect.mapError(effect, (error) => new ToolFailure({ message: `Invalid tool ${what}: ${error.message}`, error }))

export function make(config: JsonConfig): Tool<unknown, unknown>
export function make<Input, Output>(config: TypedConfig<Input, Output>): Tool<Input, Output>
/**
 * Brings both kinds of config into one shape, so that whoever runs a tool needs no case for
 * either. The codecs are compiled once here, not for each call.
 */
export function make(config: JsonConfig | TypedConfig<unknown, unknown>): Tool<unknown, unknown> {
  const { description, execute, toModelOutput, toStructuredOutput } = config
  // The presence of the key decides, whatever its value. JSON tools then get Schema.Unknown on
  // both sides, so their JSON Schema is told to the model but values are not checked against it.
  const isJson = "jsonSchema" in config
  const parameters = isJson ? Schema.Unknown : config.parameters
  const success = isJson ? Schema.Unknown : config.success
  const schemas = isJson
    ? { inputSchema: config.jsonSchema, outputSchema: config.outputSchema }
    : { inputSchema: schemaOf(parameters), outputSchema: schemaOf(success) }
  const decode = Schema.decodeUnknownEffect(parameters)
  const encode = Schema.encodeUnknownEffect(success)
  return {
    description,
    parameters,
    success,
    execute,
    toModelOutput,
    toStructuredOutput,
    _decode: (input) => failing("input")(decode(input)),
    _encode: (output) => failing("output")(encode(output)),
    // toStructuredOutput works on the output before encoding and replaces the encoded value.
    // Without it, the encoded value is what machines are given.
    _project: (result, encoded) =>
      ToolOutput.make(toStructuredOutput ? toStructuredOutput(result) : encoded, toModelOutput?.(result)),
    _legacyResult: isJson && !toModelOutput && !toStructuredOutput,
    _definition: new ToolDefinition({ name: "", description, ...schemas }),
  }
}

/**
 * The key in the set becomes the name. A new definition is made each time, so one tool may stand
 * under two keys without either name reaching the other.
 */
export const toDefinitions = (tools: ToolSet): ReadonlyArray<ToolDefinition> =>
  Object.entries(tools).map(([name, { _definition }]) => new ToolDefinition({ ..._definition, name }))

/**
 * The output is absent for a tool with _legacyResult, whose result then says everything.
 */
export interface Settlement {
  readonly result: ToolResultValue
  readonly output?: ToolOutput | undefined
}

/** Runs a tool on what the model wrote. */
export const decodeAndExecute = Effect.fnUntraced(function* (
  { execute, ...tool }: Tool & Required<Pick<Tool, "execute">>,
  raw: unknown,
  { id }: ToolContext,
) {
  // Decoding comes first, so a tool with typed parameters does not run on input that fails its
  // codec.
  const input: unknown = yield* tool._decode(raw)
  const output: unknown = yield* execute!(input, { id })
  // Encoding comes before any projection: an output that does not fit the success codec fails
  // here, and toModelOutput never sees it.
  const encoded = yield* tool._encode(output)
  if (tool._legacyResult) return { result: ToolResultValue.make(encoded) } satisfies Settlement
  // The projections get the output itself, while the encoded form goes along as the fallback for
  // the structured part.
  const projected = tool._project({ id, input, output }, encoded)
  return { result: ToolOutput.toResultValue(projected), output: projected } satisfies Settlement
})
