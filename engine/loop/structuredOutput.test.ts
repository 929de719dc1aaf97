import { assert, it } from "@effect/vitest"
import { asSchema, type ToolExecutionOptions } from "ai"
import { createStructuredOutputTool } from "./structuredOutput.ts"

it("the last answer in the wanted form counts, and the model hears that it came", async () => {
  const answers: Array<unknown> = []
  const form = { type: "object", properties: { city: { type: "string" } } }
  const schema = { $schema: "https://json-schema.org/draft/2020-12/schema", ...form }
  const tool = createStructuredOutputTool({ schema, capture: (answer) => answers.push(answer) })
  assert.deepStrictEqual<unknown>(await asSchema(tool.inputSchema).jsonSchema, form)
  const output = await tool.execute!({ city: "Rome" }, {} as ToolExecutionOptions<never>)
  assert.deepStrictEqual(answers, [{ city: "Rome" }])
  const told = await tool.toModelOutput!({ toolCallId: "a", input: {}, output })
  assert.deepStrictEqual(told, { type: "text", value: "Structured output captured successfully." })
})
