/** The schemas of tools in the dialects that models take. */
import type { ModelToolSchemaCompatibility } from "../Model.ts"
import { isRecord, type JsonObject } from "../Options.ts"
import { has, isCombiner, mapInner, mapMembers, type Node, without } from "./schemaNodes.ts"

/** In a list of schemas as in one. What is no schema stays. */
const everywhere =
  (change: (node: Node) => unknown) =>
  (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(everywhere(change))
    return isRecord(value) ? change(value) : value
  }

const tupleItemsSchema = (items: unknown): unknown => (Array.isArray(items) ? (items[0] ?? {}) : {})

/** Moonshot allows nothing beside a reference, and one kind of item per list. */
export const moonshotNode = everywhere((value) => {
  if (typeof value["$ref"] === "string") return { $ref: value["$ref"] }
  const { prefixItems, ...node } = mapInner(without(value, "unevaluatedItems"), moonshotNode)
  if (Array.isArray(node["items"])) return { ...node, items: tupleItemsSchema(node["items"]) }
  return prefixItems === undefined || has(node, "items") ? node : { ...node, items: tupleItemsSchema(prefixItems) }
})

const intents = [
  ...["type", "properties", "items", "prefixItems", "enum", "const", "$ref", "additionalProperties"],
  ...["patternProperties", "required", "not", "if", "then", "else"],
]

/** Gemini's enumerations are texts. */
const withTextEnum = (node: Node): Node => {
  const { type, enum: values } = node
  if (!Array.isArray(values)) return node
  return { ...node, enum: values.map(String), ...((type === "integer" || type === "number") && { type: "string" }) }
}

const withOneType = (node: Node): Node => {
  if (!Array.isArray(node["type"])) return node
  const types = node["type"].filter((type) => type !== "null")
  if (types.length === 0) return { ...node, type: "null" }
  return {
    ...without(node, "type"),
    anyOf: types.map((type) => ({ type })),
    ...(types.length < node["type"].length && { nullable: true }),
  }
}

const withKnownRequired = (node: Node): Node => {
  const { type, properties, required } = node
  if (type !== "object" || !isRecord(properties) || !Array.isArray(required)) return node
  return { ...node, required: required.filter((name) => typeof name === "string" && has(properties, name)) }
}

const withItems = (node: Node): Node => {
  if (node["type"] !== "array" || isCombiner(node)) return node
  const items = node["items"] ?? {}
  const isVague = isRecord(items) && !isCombiner(items) && !has(items, ...intents)
  return { ...node, items: isVague ? { ...items, type: "string" } : items }
}

const withoutStrayProperties = (node: Node): Node =>
  node["type"] && node["type"] !== "object" && !isCombiner(node) ? without(node, "properties", "required") : node

const geminiRules = [withTextEnum, withOneType, withKnownRequired, withItems, withoutStrayProperties]

export const sanitizeNode = everywhere((value) =>
  geminiRules.reduce((node, rule) => rule(node), mapInner(value, sanitizeNode)),
)

const isEmptyObject = ({ type, properties, additionalProperties }: Node) =>
  type === "object" && (!isRecord(properties) || Object.keys(properties).length === 0) && !additionalProperties

const typeOf = ({ type, nullable }: Node): Node => {
  if (!Array.isArray(type)) return { type, nullable: nullable === true || undefined }
  return { type: type.find((one) => one !== "null"), nullable: type.includes("null") || undefined }
}

const isPresent = ([, value]: readonly [string, unknown]) => value !== undefined

/** The few keywords of Gemini's function declarations. An object that declares no properties has no place there. */
export const projectNode = (value: unknown): Node | undefined => {
  if (!isRecord(value) || isEmptyObject(value)) return undefined
  const { description, required, format, properties, items, minLength } = value
  const projected = {
    description,
    required,
    format,
    ...typeOf(value),
    enum: has(value, "const") ? [value["const"]] : value["enum"],
    properties: isRecord(properties)
      ? Object.fromEntries(Object.entries(mapMembers(properties, projectNode)).filter(isPresent))
      : undefined,
    items: Array.isArray(items) ? items.map(projectNode) : projectNode(items),
    ...Object.fromEntries(
      ["allOf", "anyOf", "oneOf"].map((key) => {
        const members = value[key]
        return [key, Array.isArray(members) ? members.map(projectNode) : undefined]
      }),
    ),
    minLength,
  }
  return Object.fromEntries(Object.entries(projected).filter(isPresent))
}

const isNull = (value: unknown) => isRecord(value) && value["type"] === "null"

export const removeNullSchemas = everywhere((value) => {
  const { anyOf } = value
  if (!Array.isArray(anyOf)) return mapInner(value, removeNullSchemas)
  const rest = mapInner(without(value, "anyOf"), removeNullSchemas)
  const alternatives = anyOf.filter((one) => !isNull(one)).map(removeNullSchemas)
  const [only] = alternatives
  return alternatives.length === 1 && isRecord(only) ? { ...rest, ...only } : { ...rest, anyOf: alternatives }
})

/** Parameters are one object: of alternatives, it gets the properties of all. */
const asObject = (schema: Node): Node => {
  const { anyOf } = schema
  const declared = (Array.isArray(anyOf) ? anyOf : []).filter(isRecord).map(({ properties }) => properties)
  const properties = declared.filter(isRecord)
  // Some alternatives only say which of the properties belong together.
  if (properties.length === 0) return { ...without(schema, ...(Array.isArray(anyOf) ? ["anyOf"] : [])), type: "object" }
  return {
    ...without(schema, "anyOf"),
    type: "object",
    properties: Object.assign({}, ...properties.toReversed()),
    additionalProperties: false,
  }
}

export const openAI = (schema: JsonObject): JsonObject => {
  const plain = removeNullSchemas(asObject(schema))
  return isRecord(plain) ? plain : { type: "object" }
}

/** For languages in which the parameters of a tool can't be one of several objects. Most are only one, and stay as they are. */
export const asParameters = (schema: JsonObject): JsonObject =>
  Array.isArray(schema["anyOf"]) ? openAI(schema) : schema

const dialects = { gemini: sanitizeNode, moonshot: moonshotNode } as const

/** The schema to send for a tool. Most models take it as it is. */
export const modelCompatibility = (schema: JsonObject, mode: ModelToolSchemaCompatibility | undefined): JsonObject => {
  const changed = mode ? dialects[mode](schema) : schema
  return isRecord(changed) ? changed : schema
}
