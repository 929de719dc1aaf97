/** Answers the calls of a model. */
import { Effect } from "effect"
import { type EventOf, LLMEvent, type ToolCall } from "../LLMEvent.ts"
import { encodeJson } from "../ProviderShared.ts"
import { ToolResultValue } from "../ToolOutput.ts"
import { decodeAndExecute, type Settlement, type ToolSet } from "./Tool.ts"

export interface Dispatched extends Settlement {
  /** What is to be told of it. */
  readonly events: ReadonlyArray<LLMEvent>
}

/**
 * Gives two events, the error first. The result that follows repeats the message, so a failed call
 * still has its tool-result, and the error key is left out if there is no cause.
 */
const failed = ({ id, name }: ToolCall, message: string, error?: unknown): Dispatched => {
  const result = ToolResultValue.make(message, "error")
  const told: EventOf<"toolError"> = LLMEvent.toolError({ id, name, message, ...(error !== undefined && { error }) })
  return { result, events: [told, LLMEvent.toolResult({ id, name, result })] }
}

const settled = (call: ToolCall, { result, output }: Settlement): Dispatched => {
  const { id, name } = call
  const { type, value } = result
  // A tool may also succeed with a result of type error. It is then told like any other failure,
  // with a value that is no string written as JSON, and its output is not passed on.
  if (type === "error") return failed(call, typeof value === "string" ? value : encodeJson(value))
  return { result, output, events: [LLMEvent.toolResult({ id, name, result, ...(output && { output }) })] }
}

/** What a tool fails with is an answer, too. */
export const dispatch = Effect.fn("ToolRuntime.dispatch")(function* (tools: ToolSet, call: ToolCall) {
  const { id, name, input } = call
  // The model chooses the name, so only own keys count: "toString" would otherwise find an
  // inherited function.
  const tool = Object.hasOwn(tools, name) ? tools[name] : undefined
  if (!tool) return failed(call, `Unknown tool: ${name}`)
  const { execute } = tool
  if (!execute) return failed(call, `Tool has no execute handler: ${name}`)
  // Only a ToolFailure becomes an answer here. Defects and interruption pass through to the
  // caller.
  return yield* decodeAndExecute({ ...tool, execute }, input, { id }).pipe(
    Effect.map((settlement) => settled(call, settlement)),
    Effect.catchTag("LLM.ToolFailure", ({ message, error }) => Effect.succeed(failed(call, message, error))),
  )
})
