import { assert, it } from "@effect/vitest"
import { Schema } from "effect"
import * as Integration from "./next/integration/records.ts"
import * as ModelV2 from "./ModelV2.ts"
import * as ProviderV2 from "./ProviderV2.ts"

const model = ModelV2.Info.empty(ProviderV2.ID.openai, ModelV2.ID.make("m"))
const time = { created: 1, expires: 2 }
const prices = { input: -1, output: 0, cache: { read: 0, write: 0 } }

for (const [name, schema, value, isValid] of [
  ["an empty model", ModelV2.Info, model, true],
  ["an empty provider", ProviderV2.Info, ProviderV2.Info.empty(ProviderV2.ID.openai), true],
  ["a client package without its name", ProviderV2.Api, { type: "aisdk", settings: {} }, false],
  ["a discount", ModelV2.Cost, prices, true],
  ["a price by the hour", ModelV2.Cost, { ...prices, tier: { type: "hour", size: 1 } }, false],
  ["a failed attempt without a reason", Integration.AttemptStatus, { status: "failed", time }, false],
  ["an attempt that goes on", Integration.AttemptStatus, { status: "pending", time }, true],
] as const)
  it(`${name} is ${isValid ? "a" : "no"} valid record`, () => {
    assert.strictEqual(Schema.is(schema as Schema.Schema<unknown>)(value), isValid)
  })

it("the id of a model may have slashes", () => {
  assert.deepStrictEqual(ModelV2.parse("a/b/c") as object, { providerID: "a", modelID: "b/c" })
  assert.deepStrictEqual(ModelV2.parse("a") as object, { providerID: "a", modelID: "" })
})
