import type { JsonSchema } from "../messages.ts"
import { type Definitions, findDefinition, isSchema } from "./localReference.ts"

const listOf = (value: unknown): ReadonlyArray<unknown> => (Array.isArray(value) ? value : [])

const partsOf = ({ anyOf, oneOf, allOf, properties, items, additionalProperties }: JsonSchema) =>
  [
    ...[anyOf, oneOf, allOf].flatMap(listOf),
    ...(isSchema(properties) ? Object.values(properties) : []),
    items,
    additionalProperties,
  ].filter(isSchema)

/** Whether some reference in the schema can't be written out. One that leads back to itself can't. */
export const hasUnresolvedRef = (schema: JsonSchema, definitions: Definitions): boolean => {
  const walked = new Set<JsonSchema>()
  const walk = (next: JsonSchema, followed: ReadonlyArray<string>): boolean => {
    const { $ref } = next
    if ($ref !== undefined) {
      const found = findDefinition($ref, definitions)
      if (!found || followed.includes(found.name)) return true
      if (walk(found.schema, [...followed, found.name])) return true
    }
    if (walked.has(next)) return false
    walked.add(next)
    return partsOf(next).some((part) => walk(part, followed))
  }
  return walk(schema, [])
}
