// @effect-diagnostics schemaNumber:off
import { assert, describe, it } from "@effect/vitest"
import { Schema } from "effect"
import * as ToolJsonSchema from "./ToolJsonSchema.ts"

const propertiesOf = (fields: Schema.Struct.Fields) =>
  ToolJsonSchema.fromSchema(Schema.Struct(fields))["properties"] as Readonly<Record<string, unknown>>

const exactIntegers = { minimum: Number.MIN_SAFE_INTEGER, maximum: Number.MAX_SAFE_INTEGER }

describe("the arguments of a tool", () => {
  it.each<[string, Schema.Top, unknown]>([
    ["an optional text", Schema.optional(Schema.String), { type: "string" }],
    ["an optional text that may be null", Schema.optional(Schema.NullOr(Schema.String)), { type: "string" }],
    [
      "a required text that may be null",
      Schema.NullOr(Schema.String),
      { anyOf: [{ type: "string" }, { type: "null" }] },
    ],
    ["a number", Schema.Number, { type: "number" }],
    ["an optional number", Schema.optional(Schema.Number), { type: "number" }],
    ["a whole number", Schema.Int, { type: "integer", ...exactIntegers }],
    [
      "a whole number from 3",
      Schema.Int.check(Schema.isGreaterThanOrEqualTo(3)),
      { type: "integer", ...exactIntegers, minimum: 3 },
    ],
    ["no fields", Schema.Struct({}), { type: "object", properties: {} }],
    ["fields of any name", Schema.Record(Schema.String, Schema.Unknown), { type: "object" }],
    [
      "a field that is named like a keyword",
      Schema.Struct({ anyOf: Schema.optional(Schema.Number), required: Schema.Boolean }),
      {
        type: "object",
        properties: { anyOf: { type: "number" }, required: { type: "boolean" } },
        required: ["required"],
      },
    ],
  ])("say %s plainly", (_, schema, expected) => {
    assert.deepStrictEqual(propertiesOf({ value: schema })["value"], expected)
  })

  it("are an object even when there are none", () => {
    assert.deepStrictEqual(ToolJsonSchema.fromSchema(Schema.Struct({})), {
      type: "object",
      properties: {},
      $schema: "https://json-schema.org/draft/2020-12/schema",
    })
  })

  it("hold their definitions in place, unless one holds itself", () => {
    const Item = Schema.Struct({ text: Schema.String }).annotate({ identifier: "Item" })
    const flat = ToolJsonSchema.fromSchema(Schema.Struct({ one: Item, many: Schema.Array(Item) }))
    assert.notMatch(JSON.stringify(flat), /\$(ref|defs)/)

    interface Tree {
      readonly children: ReadonlyArray<Tree>
    }
    const Tree = Schema.Struct({
      children: Schema.Array(Schema.suspend((): Schema.Codec<Tree> => Tree)),
    }).annotate({ identifier: "Tree" })
    const deep = ToolJsonSchema.fromSchema(Schema.Struct({ tree: Tree }))
    assert.deepStrictEqual((deep["properties"] as any).tree.properties.children.items, { $ref: "#/$defs/Tree" })
    assert.hasAllKeys(deep["$defs"], ["Tree"])
  })

  it("are converted once", () => {
    const schema = Schema.Struct({ path: Schema.String })
    assert.strictEqual(ToolJsonSchema.fromSchema(schema), ToolJsonSchema.fromSchema(schema))
    const own = { type: "object" }
    assert.strictEqual(ToolJsonSchema.fromTool({ parameters: schema, jsonSchema: own }), own)
  })
})
