import { SandboxMap, SandboxSet, SandboxURLSearchParams, type Value } from "./Value.ts"

/** What `...` makes of a value; nothing if it can't be spread. */
export const spreadItems = (value: Value): ReadonlyArray<Value> | undefined => {
  if (Array.isArray(value)) return value
  if (typeof value === "string") return Array.from(value)
  if (value instanceof SandboxMap || value instanceof SandboxURLSearchParams)
    return Array.from(value.host, ([key, item]): Value => [key, item])
  if (value instanceof SandboxSet) return [...value.host]
  return undefined
}
