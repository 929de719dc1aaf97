/** The schemas of tools in the part of JSON Schema that a provider takes. */
import { combiners, has, mapMembers, type Node } from "../../llm/toolSchema/schemaNodes.ts"
import { moonshotNode, sanitizeNode } from "../../llm/toolSchema/ToolSchemaProjection.ts"
import { isPlainRecord } from "../deepMerge.ts"
import type * as ProviderV1 from "../ProviderV1.ts"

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

type Model = Pick<ProviderV1.Model, "providerID" | "api">

export const schema = <A>({ providerID, api }: Model, given: A): A => {
  let result: unknown = given
  if (api.npm === "@ai-sdk/openai" || api.npm === "@ai-sdk/azure") result = sanitizeOpenAISchema(result)
  if (providerID === "moonshotai" || api.id.toLowerCase().includes("kimi")) {
    const changed = moonshotNode(result)
    if (isPlainRecord(changed)) result = changed
  }
  if (providerID === "google" || api.id.includes("gemini")) result = sanitizeNode(result)
  return result as A
}
