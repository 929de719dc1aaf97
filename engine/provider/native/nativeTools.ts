/** The loop's tools as the engine's own client runs them. */
import { asSchema, InvalidToolInputError, JSONParseError, NoSuchToolError, type ToolSet } from "ai"
import { Effect } from "effect"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import { ToolFailure } from "../../llm/LLMError.ts"
import { LLMEvent, type ToolCall } from "../../llm/LLMEvent.ts"
import { isRecord, type JsonObject } from "../../llm/Options.ts"
import * as Tool from "../../llm/tools/Tool.ts"
import type { NativeCall } from "./NativeCall.ts"

type SdkTool = ToolSet[string]

/** What says itself how it reads as JSON Schema. */
const isConvertible = (schema: unknown) =>
  typeof schema === "function" || (isRecord(schema) && !("jsonSchema" in schema) && "~standard" in schema)

export const schemaOf = ({ inputSchema }: Pick<SdkTool, "inputSchema">): JsonObject => {
  const given: unknown = isConvertible(inputSchema) ? asSchema(inputSchema) : inputSchema
  if (!isRecord(given)) return { type: "object", properties: {} }
  const { jsonSchema = given } = given
  return isRecord(jsonSchema) ? jsonSchema : given
}

type Surroundings = Pick<NativeCall, "messages" | "abort">

const runTool = (name: string, { execute }: SdkTool, { messages, abort }: Surroundings) =>
  Effect.fnUntraced(function* (input: unknown, { id }: Tool.ToolContext) {
    if (!execute) return yield* new ToolFailure({ message: `Tool has no execute handler: ${name}` })
    const options = { toolCallId: id || name, messages: [...messages], abortSignal: abort }
    return yield* Effect.tryPromise({
      try: async () => (await execute(input, options as never)) as unknown,
      catch: (error) => new ToolFailure({ message: errorMessage(error), error }),
    })
  })

export const nativeTools = (tools: ToolSet, surroundings: Surroundings): Tool.ToolSet =>
  Object.fromEntries(
    Object.entries(tools).map(([name, tool]) => {
      const description = String(tool.description ?? "")
      return [name, Tool.make({ description, jsonSchema: schemaOf(tool), execute: runTool(name, tool, surroundings) })]
    }),
  )

const whyUnreadable = (text: string): Error => {
  try {
    JSON.parse(text)
    return new Error("The arguments must be an object")
  } catch (cause) {
    return new JSONParseError({ text, cause })
  }
}

/** The same call, unless it has no tool or no readable arguments: those the client hands on as a text. */
export const repaired = ({ tools, repair, messages }: Pick<NativeCall, "tools" | "repair" | "messages">) =>
  Effect.fnUntraced(function* (call: ToolCall) {
    const { id: toolCallId, name: toolName, input } = call
    const isKnown = Object.hasOwn(tools, toolName)
    if (!repair || (isKnown && typeof input !== "string")) return call
    const toolInput = typeof input === "string" ? input : JSON.stringify(input)
    const error = isKnown
      ? new InvalidToolInputError({ toolName, toolInput, cause: whyUnreadable(toolInput) })
      : new NoSuchToolError({ toolName, availableTools: Object.keys(tools) })
    const toolCall = { type: "tool-call", toolCallId, toolName, input: toolInput } as const
    const question = { toolCall, tools, error, messages: [...messages], inputSchema: async () => ({}) }
    const better = yield* Effect.promise(() => repair.call(question as never))
    return better ? LLMEvent.toolCall({ ...call, name: better.toolName, input: JSON.parse(better.input) }) : call
  })
