/*
 * Sends calls through ToolRuntime.dispatch to a small set of tools and looks at the events that
 * come back. A call that succeeds must give exactly one tool-result, and one that fails a
 * tool-error followed by a tool-result with the same message. The tools differ in where they
 * succeed or fail: input, execution, output, or no handler at all. A last test checks what the
 * model is told of a tool.
 */
import { Effect, Schema } from "effect"
import { assert, describe, it } from "vitest"
import { ToolFailure } from "../LLMError.ts"
import { LLMEvent } from "../LLMEvent.ts"
import * as Tool from "./Tool.ts"
import * as ToolRuntime from "./ToolRuntime.ts"

/**
 * Kept as one object so that a test can check that the very same error arrives in the event.
 */
const cause = new Error("The disk is full")

const length = {
  description: "Measures a text",
  parameters: Schema.Struct({ text: Schema.String }),
  success: Schema.Struct({ length: Schema.Finite }),
  execute: ({ text }: { readonly text: string }) => Effect.succeed({ length: text.length }),
}

/**
 * Most of these vary the length tool or use an empty JSON Schema, which leaves the input as it is.
 */
const tools = {
  length: Tool.make(length),
  shown: Tool.make({
    ...length,
    // Uses the call's id, the input and the output together: "abc" under id "c" gives "c: abc has
    // 3".
    toModelOutput: ({ id, input, output }) => [{ type: "text", text: `${id}: ${input.text} has ${output.length}` }],
  }),
  plain: Tool.make({ description: "", jsonSchema: {}, execute: (input, { id }) => Effect.succeed({ input, id }) }),
  broken: Tool.make({
    description: "",
    jsonSchema: {},
    execute: () => Effect.fail(new ToolFailure({ message: "Not saved", error: cause })),
  }),
  wrong: Tool.make({ ...length, execute: () => Effect.succeed({ length: "long" as never }) }),
  elsewhere: Tool.make({ description: "", jsonSchema: {}, execute: undefined }),
}

/**
 * Runs synchronously, so a tool added here must not wait for anything. A failure that dispatch did
 * not turn into an answer would be thrown.
 */
const eventsOf = (name: string, input: unknown = { text: "abc" }) =>
  Effect.runSync(ToolRuntime.dispatch(tools, LLMEvent.toolCall({ id: "c", name, input }))).events

describe("a tool", () => {
  it.for([
    ["length", { type: "json", value: { length: 3 } }],
    ["shown", { type: "text", value: "c: abc has 3" }],
    ["plain", { type: "json", value: { input: { text: "abc" }, id: "c" } }],
  ] as const)("answers its call once: %s", ([name, result]) => {
    const [event, ...others] = eventsOf(name)
    // Compares only the listed fields, since an event may also carry the tool's output.
    assert.deepInclude(event, { type: "tool-result", id: "c", name, result } as never)
    assert.isEmpty(others)
  })

  // The name toString is inherited by every plain object, so this case holds only while tools are
  // looked up among own keys.
  it.for([
    ["missing", {}, /^Unknown tool: missing$/],
    ["toString", {}, /^Unknown tool: toString$/],
    ["elsewhere", {}, /^Tool has no execute handler: elsewhere$/],
    ["broken", {}, /^Not saved$/],
    ["length", { text: 3 }, /^Invalid tool input: Expected string/],
    ["wrong", { text: "" }, /^Invalid tool output: Expected/],
  ] as const)("that fails says why: %s %o", ([name, input, message]) => {
    const [error, result, ...others] = eventsOf(name, input)
    // Checks the order of the two events and also narrows their types for the lines below.
    if (error?.type !== "tool-error" || result?.type !== "tool-result") return assert.fail()
    assert.match(error.message, message)
    assert.deepStrictEqual(result.result, { type: "error", value: error.message })
    assert.isEmpty(others)
    if (name === "broken") assert.strictEqual(error.error, cause)
  })

  it("is described to the model by its schemas", () => {
    // Definitions keep the order of the keys in the set, so the first is that of length.
    const [definition] = Tool.toDefinitions(tools)
    assert.deepInclude({ ...definition }, { name: "length", description: "Measures a text" })
    assert.deepInclude(definition?.inputSchema, { type: "object", required: ["text"] })
  })
})
