/** How values become texts and numbers. */
import {
  Reference,
  SandboxDate,
  SandboxMap,
  SandboxRegExp,
  SandboxSet,
  SandboxURL,
  SandboxURLSearchParams,
  type Value,
} from "./Value.ts"

const referenceText = (reference: Reference): string => {
  if (reference instanceof SandboxDate) return reference.host.toJSON() ?? "Invalid Date"
  if (reference instanceof SandboxMap) return "[object Map]"
  if (reference instanceof SandboxSet) return "[object Set]"
  if (reference instanceof SandboxRegExp) return `/${reference.host.source}/${reference.host.flags}`
  if (reference instanceof SandboxURL || reference instanceof SandboxURLSearchParams) return String(reference.host)
  return "[object Object]"
}

export const joined = (list: ReadonlyArray<Value>, separator = ","): string =>
  Array.from(list, (item) => (item === null || item === undefined ? "" : coerceToString(item))).join(separator)

export const coerceToString = (value: Value): string => {
  if (typeof value !== "object" || value === null) return String(value)
  if (Array.isArray(value)) return joined(value)
  return value instanceof Reference ? referenceText(value) : "[object Object]"
}

/** What operators see in place of an object. */
export const coerceToPrimitive = (value: Value): Exclude<Value, object> => {
  if (value instanceof SandboxDate) return value.host.getTime()
  return typeof value === "object" && value !== null ? coerceToString(value) : value
}

export const coerceToNumber = (value: Value): number => Number(coerceToPrimitive(value))
