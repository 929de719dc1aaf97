import { assert, describe, it } from "vitest"
import {
  mergeGenerationOptions,
  mergeHttpOptions,
  mergeJsonRecords,
  mergeProviderOptions,
  mergeStringRecords,
} from "./mergeOptions.ts"
import { GenerationOptions, HttpOptions } from "./Options.ts"

describe("merged options", () => {
  it.for([
    ["deeply", [{ a: { b: 1, c: 2 } }, { a: { c: 3 } }], { a: { b: 1, c: 3 } }],
    ["but lists whole", [{ stop: ["x"] }, { stop: ["y"] }], { stop: ["y"] }],
    [
      "a record over a scalar and back",
      [
        { a: 1, b: { c: 1 } },
        { a: { d: 1 }, b: 2 },
      ],
      { a: { d: 1 }, b: 2 },
    ],
    ["without erasing by absent values", [{ a: 1 }, { a: undefined }], { a: 1 }],
    ["to nothing without any value", [{ a: undefined }], undefined],
    ["to nothing from two empty records", [{}, {}], undefined],
    ["to nothing from nothing", [undefined], undefined],
    ["with null as a value", [{ a: { b: 1 } }, { a: null }], { a: null }],
  ] as const)("merge %s", ([, records, merged]) => {
    assert.deepStrictEqual(mergeJsonRecords(...records), merged)
  })

  it("are the only record there is, itself", () => {
    for (const only of [{}, { a: [1] }]) assert.strictEqual(mergeJsonRecords(undefined, only), only)
  })

  it("keep a key that every object inherits", () => {
    const merged = mergeJsonRecords(JSON.parse('{"__proto__": {"a": 1}}'), { toString: { b: 2 } })
    assert.strictEqual(JSON.stringify(merged), '{"__proto__":{"a":1},"toString":{"b":2}}')
    assert.notProperty({}, "a")
  })

  it("keep headers apart that differ in case only", () => {
    const headers = mergeStringRecords({ Authorization: "x", a: "1" }, { authorization: "y", a: "2" })
    assert.deepStrictEqual(headers, { Authorization: "x", a: "2", authorization: "y" })
  })

  it("merge for each provider", () => {
    const merged = mergeProviderOptions({ openai: { store: false } }, undefined, { openai: { user: "u" }, google: {} })
    assert.deepStrictEqual(merged, { openai: { store: false, user: "u" }, google: {} })
    assert.isUndefined(mergeProviderOptions({}, undefined))
  })

  it("merge what belongs to the HTTP request field by field", () => {
    const merged = mergeHttpOptions(
      new HttpOptions({ body: { a: { b: 1 } }, headers: { x: "1" } }),
      new HttpOptions({ body: { a: { c: 2 } }, query: { q: "1" } }),
    )
    assert.deepStrictEqual({ ...merged }, { body: { a: { b: 1, c: 2 } }, headers: { x: "1" }, query: { q: "1" } })
    assert.isUndefined(mergeHttpOptions(new HttpOptions(), new HttpOptions()))
  })

  it("take the latest sampling setting that is present", () => {
    const merged = mergeGenerationOptions(
      new GenerationOptions({ temperature: 1, stop: ["x"] }),
      undefined,
      new GenerationOptions({ temperature: undefined, maxTokens: 10, stop: [] }),
    )
    assert.deepStrictEqual({ ...merged }, { temperature: 1, stop: [], maxTokens: 10 })
    assert.isUndefined(mergeGenerationOptions(new GenerationOptions()))
  })
})
