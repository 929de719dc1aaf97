/** The border of a script: only plain data crosses it, as a copy. */
import { MAX_VALUE_DEPTH } from "../../limits.ts"
import { invalidData, ToolRuntimeError } from "./errors.ts"
import { opaqueIn } from "./references.ts"
import {
  emptyData,
  isBlockedMember,
  Reference,
  SandboxDate,
  SandboxURL,
  SandboxValue,
  ScriptPromise,
  type Value,
} from "./Value.ts"

const unawaited =
  "contains an un-awaited Promise; await tool calls (e.g. `const result = await tools.ns.tool(...)`) before using their results."

const refusalOf = (reference: Reference) =>
  reference instanceof ScriptPromise ? unawaited : "must contain plain objects only."

const refuse = (label: string, reason: string) => new ToolRuntimeError("InvalidDataValue", `${label} ${reason}`)

/** The form in which values that only scripts have are told outside. */
const plain = (reference: Reference, label: string): Value => {
  if (reference instanceof SandboxDate) return reference.host.toJSON()
  if (reference instanceof SandboxURL) return reference.host.href
  if (reference instanceof SandboxValue) return emptyData()
  throw refuse(label, refusalOf(reference))
}

const copy = (value: unknown, label: string, depth: number): Value => {
  if (depth > MAX_VALUE_DEPTH) throw refuse(label, `exceeds the maximum value depth of ${MAX_VALUE_DEPTH}.`)
  if (typeof value !== "object" || value === null) {
    if (typeof value === "bigint") throw refuse(label, "must contain data only.")
    return value as Value
  }
  if (value instanceof Reference) return plain(value, label)
  // Holes count as well.
  if (Array.isArray(value)) return Array.from(value, (item) => copy(item, label, depth + 1))
  const result = emptyData()
  for (const key of Object.keys(value)) {
    if (isBlockedMember(key)) throw refuse(label, `contains blocked property '${key}'.`)
    result[key] = copy((value as Record<string, unknown>)[key], label, depth + 1)
  }
  return result
}

/** Takes values of scripts, and what was read from JSON. */
export const copyIn = (value: unknown, label: string): Value => copy(value, label, 0)

/** What JSON makes of a copied value. A field without a value is left out, unless it counts as null. */
export const copyOut = (value: Value, undefinedAsNull = false): unknown => {
  if (typeof value === "number") return Number.isFinite(value) ? value : null
  if (value === undefined) return undefinedAsNull ? null : undefined
  if (typeof value !== "object" || value === null) return value
  if (Array.isArray(value)) return value.map((item) => copyOut(item, undefinedAsNull) ?? null)
  const result: Record<string, unknown> = {}
  for (const [key, field] of Object.entries(value)) {
    const part = copyOut(field, undefinedAsNull)
    if (part !== undefined) result[key] = part
  }
  return result
}

/** What built-in functions and operators work with stays as it is, so that a script can change what it finds. */
export const boundedData = <A extends Value>(value: A, label: string): A => {
  const reference = opaqueIn(value)
  if (reference) throw invalidData(`${label} ${refusalOf(reference)}`)
  return value
}
