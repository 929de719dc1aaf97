/*
 * Checks that plainArguments turns differently shaped tool schemas into one object schema with
 * merged properties and, where names are required, a required list. The first test runs a table of
 * cases, each with a label, a schema, the expected properties and the names that must be required.
 * The second follows a schema that refers to itself, which would never end if each reference were
 * written out. Comparisons are deep and strict, so an extra or missing key fails them.
 */
import { assert, it } from "vitest"
import { plainArguments } from "./plainArguments.ts"

const text = { type: "string" }
const number = { type: "number" }
const make = { properties: { action: { const: "make" }, name: text }, required: ["action", "name"] }
/**
 * Names id before action on purpose to show the order of merging: under allOf, make gives action
 * and name first, then only id is new. Under oneOf just action is required by both.
 */
const drop = { properties: { action: { const: "drop" }, id: number }, required: ["id", "action"] }
const either = { action: { anyOf: [{ const: "make" }, { const: "drop" }] }, name: text, id: number }
/**
 * The reference is percent-encoded, while the key in definitions holds a plain space, so it must
 * be decoded before the lookup.
 */
const tree = { type: "object", properties: { children: { type: "array", items: { $ref: "#/definitions/A%20tree" } } } }

it.for([
  ["of one of several kinds", { oneOf: [make, drop] }, either, ["action"]],
  ["of several kinds at once", { allOf: [make, drop] }, either, ["action", "name", "id"]],
  [
    "that belong together",
    { properties: { a: text, b: text }, anyOf: [{ required: ["a"] }] },
    { a: text, b: text },
    ["a"],
  ],
  ["that stand elsewhere", { $ref: "#/$defs/make", $defs: { make } }, make.properties, make.required],
  [
    "with limits that are marked as excluded",
    { properties: { a: { minimum: 0, exclusiveMinimum: true, maximum: 9, exclusiveMaximum: false } } },
    { a: { exclusiveMinimum: 0, maximum: 9 } },
  ],
  [
    "with lists of places",
    { properties: { a: { type: "array", items: [text, number], additionalItems: false }, b: { items: [] } } },
    { a: { type: "array", prefixItems: [text, number], items: { type: ["string", "number"] }, maxItems: 2 }, b: {} },
  ],
  [
    "that say themselves that they are required",
    { properties: { a: { ...text, required: true } } },
    { a: text },
    ["a"],
  ],
  [
    "whose names and values are also words of the language",
    { id: "a", $schema: "b", properties: { id: text, required: { default: { id: 1 } } } },
    { id: text, required: { default: { id: 1 } } },
  ],
] as const)("arguments %s become one plain object", ([, schema, properties, required]) => {
  // A case without a fourth member expects no required key at all, not an empty list.
  assert.deepStrictEqual<unknown>(plainArguments(schema), { type: "object", properties, ...(required && { required }) })
})

// The new name is the last word of the reference plus a running number: "A tree" gives tree_1.
// Both properties refer to that one entry, and so does the entry itself.
it("what holds itself is told once, wherever it stood", () => {
  const { properties, $defs } = plainArguments({ properties: { a: tree, b: tree }, definitions: { "A tree": tree } })
  const written = { type: "object", properties: { children: { type: "array", items: { $ref: "#/$defs/tree_1" } } } }
  assert.deepStrictEqual<unknown>([properties, $defs], [{ a: written, b: written }, { tree_1: written }])
})
