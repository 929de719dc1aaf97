/** Walks over JSON Schema, in which a property may be named like a keyword. */
import { isRecord, type JsonObject } from "../Options.ts"

export type Node = JsonObject

type Change = (value: unknown) => unknown

export const combiners = ["anyOf", "oneOf", "allOf"]

export const isCombiner = (node: Node): boolean => combiners.some((key) => Array.isArray(node[key]))

export const has = (node: Node, ...keys: ReadonlyArray<string>): boolean => keys.some((key) => Object.hasOwn(node, key))

export const without = (node: Node, ...keys: ReadonlyArray<string>): Node =>
  Object.fromEntries(Object.entries(node).filter(([key]) => !keys.includes(key)))

export const mapMembers = (node: Node, change: Change): Node =>
  Object.fromEntries(Object.entries(node).map(([key, value]) => [key, change(value)]))

/** Their members are schemas with names of the tool's own choice, such as "type" or "required". */
const holdsNamed = ["properties", "patternProperties", "$defs", "definitions"]

/** Changes the schemas within a schema. */
export const mapInner = (node: Node, change: Change): Node =>
  Object.fromEntries(
    Object.entries(node).map(([key, value]) => [
      key,
      holdsNamed.includes(key) && isRecord(value) ? mapMembers(value, change) : change(value),
    ]),
  )
