import { invalidData } from "./errors.ts"
import { isData, type Value } from "./Value.ts"

/** Arrays and objects never hold themselves, so whoever walks through them comes to an end. */
export const rejectCircularInsertion = (container: Value, value: Value, label: string): void => {
  if (typeof value !== "object" || value === null) return
  const seen = new Set<Value>([value])
  for (const next of seen) {
    if (next === container) throw invalidData(`${label} contains a circular value.`)
    const parts = Array.isArray(next) ? next : isData(next) ? Object.values(next) : []
    for (const part of parts) if (typeof part === "object" && part !== null) seen.add(part)
  }
}
