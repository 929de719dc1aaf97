/** The schemas of tools in the part of JSON Schema that a provider takes. */
import { isPlainRecord } from "../deepMerge.ts"
import type * as ProviderV1 from "../ProviderV1.ts"

type Node = Readonly<Record<string, unknown>>

const mapMembers = (node: Node, change: (value: unknown) => unknown): Node =>
  Object.fromEntries(Object.entries(node).map(([key, value]) => [key, change(value)]))

/** Their members are schemas with names of the tool's own choice, such as "type" or "required". */
const holdsNamed = ["properties", "patternProperties", "$defs", "definitions"]

/** Changes the schemas within a schema. */
const mapInner = (node: Node, change: (value: unknown) => unknown): Node =>
  Object.fromEntries(
    Object.entries(node).map(([key, value]) => [
      key,
      holdsNamed.includes(key) && isPlainRecord(value) ? mapMembers(value, change) : change(value),
    ]),
  )

const combiners = ["anyOf", "oneOf", "allOf"]

const jsonTypes = ["string", "number", "boolean", "integer", "object", "array", "null"]

const isText = (value: unknown) => typeof value === "string"

type Keep = (value: unknown) => unknown

const list =
  (change: (values: ReadonlyArray<unknown>) => unknown): Keep =>
  (value) =>
    Array.isArray(value) ? change(value) : undefined

const text: Keep = (value) => (isText(value) ? value : undefined)
const schemas: Keep = list((values) => values.map(sanitizeOpenAISchema))
const named: Keep = (value) => (isPlainRecord(value) ? mapMembers(value, sanitizeOpenAISchema) : undefined)

/** What OpenAI takes, in what form. Everything else is dropped. */
const openaiKeywords: Readonly<Record<string, Keep>> = {
  $ref: text,
  description: text,
  enum: list((values) => values),
  properties: named,
  required: list((values) => values.filter(isText)),
  items: (value) => sanitizeOpenAISchema(value),
  additionalProperties: (value) => (typeof value === "boolean" ? value : sanitizeOpenAISchema(value)),
  anyOf: schemas,
  oneOf: schemas,
  allOf: schemas,
  $defs: named,
  definitions: named,
}

const has = (node: Node, ...keys: ReadonlyArray<string>) => keys.some((key) => Object.hasOwn(node, key))

const inferType = (node: Node, kept: Node): ReadonlyArray<string> => {
  if (has(node, "properties", "required", "additionalProperties")) return ["object"]
  if (has(node, "items", "prefixItems")) return ["array"]
  if (has(kept, "enum") || has(node, "format")) return ["string"]
  return has(node, "minimum", "maximum", "exclusiveMinimum", "exclusiveMaximum", "multipleOf") ? ["number"] : []
}

/** Truth values are schemas too: anything, or nothing. */
export const sanitizeOpenAISchema = (value: unknown): unknown => {
  if (typeof value === "boolean") return { type: "string" }
  if (Array.isArray(value)) return value.map(sanitizeOpenAISchema)
  if (!isPlainRecord(value)) return value
  const node = has(value, "const") ? { ...value, enum: [value["const"]] } : value
  const entries = Object.entries(openaiKeywords)
    .filter(([key]) => has(node, key))
    .map(([key, keep]) => [key, keep(node[key])] as const)
  const kept: Node = Object.fromEntries(entries.filter(([, content]) => content !== undefined))
  const declared = [node["type"]].flat().filter((type): type is string => jsonTypes.includes(type as string))
  if (declared.length === 0 && has(kept, "$ref", ...combiners)) return kept
  const types = declared.length > 0 ? declared : inferType(node, kept)
  if (types.length === 0) return {}
  return {
    ...kept,
    type: types.length === 1 ? types[0] : types,
    ...(types.includes("object") && !has(kept, "properties") && { properties: {} }),
    ...(types.includes("array") && !has(kept, "items") && { items: { type: "string" } }),
  }
}

/** Moonshot allows nothing beside a reference, and one kind of item per list. */
const sanitizeMoonshotSchema = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(sanitizeMoonshotSchema)
  if (!isPlainRecord(value)) return value
  if (isText(value["$ref"])) return { $ref: value["$ref"] }
  const node = mapInner(value, sanitizeMoonshotSchema)
  return Array.isArray(node["items"]) ? { ...node, items: node["items"][0] ?? {} } : node
}

const isCombiner = (node: Node) => combiners.some((key) => Array.isArray(node[key]))

const intents = [
  ...["type", "properties", "items", "prefixItems", "enum", "const", "$ref", "additionalProperties"],
  ...["patternProperties", "required", "not", "if", "then", "else"],
]

const without = (node: Node, ...keys: ReadonlyArray<string>): Node =>
  Object.fromEntries(Object.entries(node).filter(([key]) => !keys.includes(key)))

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
  if (type !== "object" || !isPlainRecord(properties) || !Array.isArray(required)) return node
  return { ...node, required: required.filter((name) => isText(name) && has(properties, name)) }
}

const withItems = (node: Node): Node => {
  if (node["type"] !== "array" || isCombiner(node)) return node
  const items = node["items"] ?? {}
  const isVague = isPlainRecord(items) && !isCombiner(items) && !has(items, ...intents)
  return { ...node, items: isVague ? { ...items, type: "string" } : items }
}

const withoutStrayProperties = (node: Node): Node =>
  node["type"] && node["type"] !== "object" && !isCombiner(node) ? without(node, "properties", "required") : node

const geminiRules = [withTextEnum, withOneType, withKnownRequired, withItems, withoutStrayProperties]

const sanitizeGeminiSchema = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(sanitizeGeminiSchema)
  if (!isPlainRecord(value)) return value
  return geminiRules.reduce((node, rule) => rule(node), mapInner(value, sanitizeGeminiSchema))
}

type Model = Pick<ProviderV1.Model, "providerID" | "api">

export const schema = <A>({ providerID, api }: Model, given: A): A => {
  let result: unknown = given
  if (api.npm === "@ai-sdk/openai" || api.npm === "@ai-sdk/azure") result = sanitizeOpenAISchema(result)
  if (providerID === "moonshotai" || api.id.toLowerCase().includes("kimi")) {
    const changed = sanitizeMoonshotSchema(result)
    if (isPlainRecord(changed)) result = changed
  }
  if (providerID === "google" || api.id.includes("gemini")) result = sanitizeGeminiSchema(result)
  return result as A
}
