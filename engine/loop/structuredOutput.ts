/** Answers that match a schema: the model gives them as the arguments of a tool. */
import { JsonSchema, Result, Schema, SchemaRepresentation } from "effect"
import { type JSONSchema7, jsonSchema, type Tool } from "ai"
import type { Part } from "../session/record/Part.ts"

export const STRUCTURED_OUTPUT_TOOL = "StructuredOutput"

export const STRUCTURED_OUTPUT_DESCRIPTION = `Use this tool to return your final response in the requested structured format.

IMPORTANT:
- You MUST call this tool exactly once at the end of your response
- The input must be valid JSON matching the required schema
- Complete all necessary research and tool calls BEFORE calling this tool
- This tool provides your final answer - no further actions are taken after calling it`

export const STRUCTURED_OUTPUT_SYSTEM_PROMPT =
  "IMPORTANT: The user has requested structured output. You MUST use the StructuredOutput tool to provide your final response. Do NOT respond with plain text - you MUST call the StructuredOutput tool with your answer formatted according to the schema."

const captured = "Structured output captured successfully."

type Form = Readonly<Record<string, unknown>>

/** Nothing for a schema that can't be checked here: the provider may still know it. */
const decoderOf = (form: Form) => {
  try {
    const document =
      "definitions" in form ? JsonSchema.fromSchemaDraft07(form) : JsonSchema.fromSchemaDraft2020_12(form)
    const schema = SchemaRepresentation.fromJsonSchemaDocument(document, { patterns: "ignore" })
    return Schema.decodeUnknownResult(schema as Schema.Decoder<unknown>)
  } catch {
    return undefined
  }
}

/** What is wrong with an answer. */
const faultIn = (form: Form, answer: unknown): string | undefined => {
  const decoded = decoderOf(form)?.(answer, { errors: "all", onExcessProperty: "error" })
  return decoded && Result.isFailure(decoded) ? decoded.failure.message : undefined
}

/** A schema can ask for so many further attempts. */
export const wrongAnswers = (parts: ReadonlyArray<Part>): number =>
  parts.filter((part) => part.type === "tool" && part.tool === STRUCTURED_OUTPUT_TOOL && part.state.status === "error")
    .length

export const createStructuredOutputTool = ({
  schema,
  capture,
}: {
  readonly schema: Form
  readonly capture: (answer: unknown) => void
}): Tool => {
  const { $schema: _, ...form } = schema
  return {
    description: STRUCTURED_OUTPUT_DESCRIPTION,
    inputSchema: jsonSchema(form as JSONSchema7),
    execute: async (args: unknown) => {
      const fault = faultIn(form, args)
      if (fault !== undefined) throw new Error(`The answer doesn't match the schema. Mend it and call again.\n${fault}`)
      capture(args)
      return { output: captured, title: "Structured Output", metadata: { valid: true } }
    },
    toModelOutput: () => ({ type: "text", value: captured }),
  }
}
