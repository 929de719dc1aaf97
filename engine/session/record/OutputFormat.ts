/** The form in which a user message wants its answer. */
import { Effect, Schema } from "effect"
import { NonNegativeInt } from "../../foundation/wholeNumbers.ts"

export const OutputFormatText = Schema.Struct({ type: Schema.Literal("text") }).annotate({
  identifier: "OutputFormatText",
})
export type OutputFormatText = typeof OutputFormatText.Type

export const OutputFormatJsonSchema = Schema.Struct({
  type: Schema.Literal("json_schema"),
  schema: Schema.Record(Schema.String, Schema.Unknown).annotate({ identifier: "JSONSchema" }),
  retryCount: NonNegativeInt.pipe(Schema.withDecodingDefaultKey(Effect.succeed(2))),
}).annotate({ identifier: "OutputFormatJsonSchema" })
export type OutputFormatJsonSchema = typeof OutputFormatJsonSchema.Type

export const Format = Schema.Union([OutputFormatText, OutputFormatJsonSchema]).annotate({ identifier: "OutputFormat" })
export type Format = typeof Format.Type
