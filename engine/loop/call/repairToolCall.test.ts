import { expect, it } from "vitest"
import { repairToolCall } from "./repairToolCall.ts"

const repaired = async (toolName: string, input = "{}") => {
  const question = { toolCall: { toolName, input }, tools: { read: {}, GetWeather: {} }, error: new Error("No") }
  const call = await repairToolCall(question as never)
  return [call?.toolName, call?.input]
}

it.each([
  ["Read", "read"],
  ["functions.read:0", "read"],
  ["read<|channel|>commentary", "read"],
  ["functions.GetWeather", "GetWeather"],
])("a model that calls %s means %s", async (called, meant) => {
  expect(await repaired(called)).toEqual([meant, "{}"])
})

it("a model learns what nobody can guess", async () => {
  expect(await repaired("write")).toEqual(["invalid", '{"tool":"write","error":"No"}'])
  expect(await repaired("read", '{"a":1,}')).toEqual(["read", '{"a":1}'])
  expect(await repaired("read", '{"a":')).toEqual(["invalid", '{"tool":"read","error":"No"}'])
})
