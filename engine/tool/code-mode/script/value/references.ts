/** Finds what isn't data among data. */
import { isData, Reference, SandboxValue, type Value } from "./Value.ts"

/**
 * Loops ask this of all that they have gathered so far, so each answer must be quick. What lies further on is refused where
 * it would leave the script.
 */
const SEARCHED_VALUES = 200

const partsOf = (value: Value, most: number): ReadonlyArray<Value> => {
  if (Array.isArray(value)) return value.slice(0, most)
  const parts: Array<Value> = []
  if (!isData(value)) return parts
  for (const key in value) {
    if (parts.length >= most) break
    parts.push(value[key])
  }
  return parts
}

/** The first such reference in the value; the value itself may be one. */
export const referenceIn = (value: Value, isSought: (reference: Reference) => boolean): Reference | undefined => {
  if (typeof value !== "object" || value === null) return undefined
  const found = [value]
  for (const next of found) {
    if (next instanceof Reference) {
      if (isSought(next)) return next
      continue
    }
    for (const part of partsOf(next, SEARCHED_VALUES - found.length))
      if (typeof part === "object" && part !== null) found.push(part)
  }
  return undefined
}

const isOpaque = (reference: Reference) => !(reference instanceof SandboxValue)

/** Functions, promises, tools: there is nothing in them to compare or to compute with. */
export const opaqueIn = (value: Value): Reference | undefined => referenceIn(value, isOpaque)
