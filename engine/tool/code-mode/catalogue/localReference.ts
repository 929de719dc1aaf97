import { Predicate } from "effect"
import type { JsonSchema } from "../messages.ts"

export const isSchema = (value: unknown): value is JsonSchema => Predicate.isObject(value) && !Array.isArray(value)

export type Definitions = Readonly<Record<string, JsonSchema>>

/** With those of an inner schema, which count first. */
export const withDefinitions = (known: Definitions, schema: JsonSchema): Definitions => {
  const { definitions, $defs } = schema
  if (!isSchema(definitions) && !isSchema($defs)) return known
  return { ...known, ...definitions!, ...$defs! } as Definitions
}

/** The name of a definition that a reference names, unescaped. Other documents are never looked up. */
const nameOf = (reference: unknown): string | undefined => {
  const name = /^#\/(?:\$defs|definitions)\/([^/]+)$/.exec(String(reference))?.[1]
  return name?.replaceAll("~1", "/").replaceAll("~0", "~")
}

export const findDefinition = (reference: unknown, definitions: Definitions) => {
  const name = nameOf(reference)
  if (name === undefined || !Object.hasOwn(definitions, name)) return undefined
  const schema = definitions[name]
  return isSchema(schema) ? { name, schema } : undefined
}
