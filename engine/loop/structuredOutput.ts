/** Answers that match a schema: the model gives them as the arguments of a tool. */
import { type JSONSchema7, jsonSchema, type Tool } from "ai"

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

export const createStructuredOutputTool = ({
  schema,
  capture,
}: {
  readonly schema: Readonly<Record<string, unknown>>
  readonly capture: (answer: unknown) => void
}): Tool => {
  const { $schema: _, ...form } = schema
  return {
    description: STRUCTURED_OUTPUT_DESCRIPTION,
    inputSchema: jsonSchema(form as JSONSchema7),
    execute: async (args: unknown) => {
      capture(args)
      return { output: captured, title: "Structured Output", metadata: { valid: true } }
    },
    toModelOutput: () => ({ type: "text", value: captured }),
  }
}
