/** The arguments of a tool as a model is told of them: small and plain, since not every provider takes all of JSON Schema. */
import { JsonSchema, Predicate, Schema } from "effect"
import { inlineReferences } from "./inlineReferences.ts"
import { normalizeJsonSchema } from "./normalizeJsonSchema.ts"

interface Tool {
  readonly parameters: Schema.Top
  readonly jsonSchema?: JsonSchema.JsonSchema | undefined
}

const known = new WeakMap<Schema.Top, JsonSchema.JsonSchema>()

const convert = (parameters: Schema.Top): JsonSchema.JsonSchema => {
  const { schema, definitions } = Schema.toJsonSchemaDocument(parameters)
  const document = normalizeJsonSchema({
    $schema: JsonSchema.META_SCHEMA_URI_DRAFT_2020_12,
    ...schema,
    ...(Object.keys(definitions).length > 0 && { $defs: definitions }),
  })
  if (!Predicate.isObject(document)) throw new Error("tool JSON Schema helper produced a non-schema value")
  return inlineReferences(document)
}

export const fromSchema = (parameters: Schema.Top): JsonSchema.JsonSchema => {
  const converted = known.get(parameters) ?? convert(parameters)
  known.set(parameters, converted)
  return converted
}

export const fromTool = ({ jsonSchema, parameters }: Tool): JsonSchema.JsonSchema =>
  jsonSchema ?? fromSchema(parameters)
