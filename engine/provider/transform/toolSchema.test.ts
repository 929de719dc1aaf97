import { assert, describe, it } from "@effect/vitest"
import { modelOf } from "../testing/modelOf.ts"
import { schema } from "./toolSchema.ts"

const [openai, compatible] = ["@ai-sdk/openai", "@ai-sdk/openai-compatible"]
const forOpenAI = modelOf("openai", openai, "gpt-5")
const forMoonshot = modelOf("moonshotai", compatible, "k3")
const forGemini = modelOf("google", "@ai-sdk/google", "gemini-3-pro")

const text = { type: "string" }
const number = { type: "number" }

for (const [name, model, cases] of [
  [
    "OpenAI's",
    forOpenAI,
    [
      [{ ...text, title: "T", default: "", format: "uri" }, text],
      [{ description: "anything" }, {}],
      [true, text],
      [{ const: 3 }, { enum: [3], type: "string" }],
      [{ minimum: 0 }, number],
      [{ type: "object" }, { type: "object", properties: {} }],
      [{ type: "array" }, { type: "array", items: text }],
      [{ type: ["string", "null"] }, { type: ["string", "null"] }],
      [{ anyOf: [text, { type: "null" }] }, { anyOf: [text, { type: "null" }] }],
      [{ required: ["a", 1] }, { required: ["a"], type: "object", properties: {} }],
      [
        { properties: { type: { ...text, pattern: "x" } }, additionalProperties: false },
        { type: "object", properties: { type: text }, additionalProperties: false },
      ],
    ],
  ],
  [
    "Moonshot's",
    forMoonshot,
    [
      [{ $ref: "#/$defs/a", description: "an a" }, { $ref: "#/$defs/a" }],
      [
        { type: "array", items: [text, number] },
        { type: "array", items: text },
      ],
      [
        { type: "array", items: [] },
        { type: "array", items: {} },
      ],
    ],
  ],
  [
    "Gemini's",
    forGemini,
    [
      [{ type: ["string", "null"] }, { anyOf: [text], nullable: true }],
      [{ type: ["null"] }, { type: "null" }],
      [
        { enum: [1, 2], type: "integer" },
        { enum: ["1", "2"], type: "string" },
      ],
      [
        { type: "object", properties: { a: text }, required: ["a", "b"] },
        { type: "object", properties: { a: text }, required: ["a"] },
      ],
      [{ type: "array" }, { type: "array", items: text }],
      [
        { type: "array", items: { description: "one" } },
        { type: "array", items: { description: "one", type: "string" } },
      ],
      [{ ...text, properties: {} }, text],
      [
        { ...text, properties: {}, anyOf: [] },
        { ...text, properties: {}, anyOf: [] },
      ],
      // Arguments may bear the names of keywords.
      [
        { type: "object", properties: { type: text, required: number, properties: text } },
        { type: "object", properties: { type: text, required: number, properties: text } },
      ],
    ],
  ],
] as const)
  describe(`${name} part of JSON Schema is kept to`, () => {
    for (const [given, expected] of cases)
      it(JSON.stringify(given), () => assert.deepStrictEqual(schema<unknown>(model, given), expected))
  })

it("models that need two sets of rules get both, and the others none", () => {
  const given = { type: "array", items: [{ ...text, title: "T" }, number], title: "T" }
  assert.deepStrictEqual(schema<unknown>(modelOf("x", openai, "kimi-k2"), given), { type: "array", items: text })
  assert.strictEqual(schema(modelOf("x", compatible, "Gemini-3"), given), given)
})
