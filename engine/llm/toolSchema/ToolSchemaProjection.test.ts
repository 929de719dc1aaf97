import { assert, it } from "vitest"
import { asParameters, projectNode, removeNullSchemas, sanitizeNode } from "./ToolSchemaProjection.ts"

const text = { type: "string" }
const number = { type: "number" }

it.for([
  [projectNode, { type: ["string", "null"], const: "a", title: "A" }, { ...text, nullable: true, enum: ["a"] }],
  [projectNode, sanitizeNode({ type: ["string", "null"] }), { anyOf: [text], nullable: true }],
  [projectNode, { type: ["null"] }, { nullable: true }],
  [
    projectNode,
    { type: "object", properties: { a: text, none: { type: "object" } }, $defs: {} },
    { type: "object", properties: { a: text } },
  ],
  [removeNullSchemas, { description: "A", anyOf: [text, { type: "null" }] }, { description: "A", ...text }],
  [removeNullSchemas, { anyOf: [text, { type: "null" }, number] }, { anyOf: [text, number] }],
  [
    asParameters,
    { anyOf: [{ properties: { a: text } }, { properties: { a: number, b: text } }] },
    { type: "object", properties: { a: text, b: text }, additionalProperties: false },
  ],
  [
    asParameters,
    { properties: { a: text }, anyOf: [{ required: ["a"] }, { required: [] }] },
    { type: "object", properties: { a: text } },
  ],
  [asParameters, { properties: { a: text } }, { properties: { a: text } }],
] as const)("%o makes %j the dialect of a model: %j", ([write, schema, expected]) => {
  assert.deepStrictEqual<unknown>(write(schema as never), expected)
})
