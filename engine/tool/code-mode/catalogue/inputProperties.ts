import type { JsonSchema } from "../messages.ts"
import { findDefinition, isSchema, withDefinitions } from "./localReference.ts"

export interface InputProperty {
  readonly name: string
  readonly description?: string
  readonly required: boolean
}

/** The fields of a tool's input. */
export const inputProperties = (input: JsonSchema): ReadonlyArray<InputProperty> => {
  const { $ref } = input
  const root = $ref ? findDefinition($ref, withDefinitions({}, input))?.schema : input
  const properties = root?.["properties"]
  const required = root?.["required"]
  if (!isSchema(properties)) return []
  return Object.entries(properties).map(([name, property]) => {
    const description = isSchema(property) ? property["description"] : undefined
    return {
      name,
      ...(typeof description === "string" && { description }),
      required: Array.isArray(required) && required.includes(name),
    }
  })
}
