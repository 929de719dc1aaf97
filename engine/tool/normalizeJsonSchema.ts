import { Predicate } from "effect"

type Node = Readonly<Record<string, unknown>>

const isNode = (value: unknown): value is Node => Predicate.isObject(value)

/** Members whose values are data, not schemas. */
const isData = (name: string) => ["const", "default", "enum", "examples", "required"].includes(name)

/** Members whose values are schemas by name. */
const isTable = (name: string) => ["properties", "patternProperties", "$defs", "definitions"].includes(name)

const mapValues = (node: Node, change: (value: unknown, name: string) => unknown): Node =>
  Object.fromEntries(Object.entries(node).map(([name, value]) => [name, change(value, name)]))

const isNull = (value: unknown) => isNode(value) && value["type"] === "null"

const isNotFinite = (value: unknown) =>
  isNode(value) &&
  Array.isArray(value["enum"]) &&
  value["enum"].every((item) => item === "NaN" || item === "Infinity" || item === "-Infinity")

const isAnyObject = (value: unknown) => isNode(value) && value["type"] === "object" && !("properties" in value)
const isAnyArray = (value: unknown) => isNode(value) && value["type"] === "array" && !("items" in value)

const anyArguments = { type: "object", properties: {} }

/** What may take the place of an `anyOf`, beside the members that stand next to it. */
const simplerUnion = (union: ReadonlyArray<unknown>): Node | undefined => {
  const [numbers, others] = [
    union.filter((item) => isNode(item) && item["type"] === "number"),
    union.filter(isNotFinite),
  ]
  if (numbers.length === 1 && others.length === union.length - 1) return numbers[0] as Node
  if (union.length === 2 && union.some(isAnyObject) && union.some(isAnyArray)) return anyArguments
  return union.length === 1 && isNode(union[0]) ? union[0] : undefined
}

/** The members of an `allOf` in one, unless two of them say something of the same thing. */
const merged = (rest: Node, all: ReadonlyArray<unknown>): Node | undefined => {
  if (!all.every(isNode)) return undefined
  const members = [rest, ...all].flatMap((node) => Object.entries(node))
  return new Set(members.map(([name]) => name)).size === members.length ? Object.fromEntries(members) : undefined
}

const simpler = (node: Node, withoutNull: boolean): Node | undefined => {
  const { not, ...besideNot } = node
  // This is how a structure without fields is written.
  if (isNull(not)) return { ...anyArguments, ...besideNot }
  const { anyOf, ...besideAny } = node
  if (Array.isArray(anyOf)) {
    const union = withoutNull ? anyOf.filter((item) => !isNull(item)) : anyOf
    if (union.length < anyOf.length) return { ...node, anyOf: union }
    const single = simplerUnion(anyOf)
    if (single) return { ...single, ...besideAny }
  }
  const { allOf, ...besideAll } = node
  return Array.isArray(allOf) ? merged(besideAll, allOf) : undefined
}

const bounded = (node: Node): Node =>
  node["type"] === "integer" && !("maximum" in node)
    ? { minimum: Number.MIN_SAFE_INTEGER, ...node, maximum: Number.MAX_SAFE_INTEGER }
    : node

/**
 * Says the same in fewer words. An optional property can be left out and needs no null; numbers aren't written as texts;
 * unions and intersections of one member are that member.
 */
export const normalizeJsonSchema = (schema: unknown, withoutNull = false): unknown => {
  if (Array.isArray(schema)) return schema.map((item) => normalizeJsonSchema(item))
  if (!isNode(schema)) return schema
  const { additionalProperties, ...rest } = schema
  const open = additionalProperties === undefined || additionalProperties === true
  const required = Array.isArray(schema["required"]) ? schema["required"] : []
  const node = mapValues(open ? rest : schema, (value, name) => {
    if (isData(name)) return value
    if (!isTable(name) || !isNode(value)) return normalizeJsonSchema(value)
    return mapValues(value, (property, key) =>
      normalizeJsonSchema(property, name === "properties" && !required.includes(key)),
    )
  })
  const simplified = simpler(node, withoutNull)
  return simplified ? normalizeJsonSchema(simplified) : bounded(node)
}
