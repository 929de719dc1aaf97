/** A record as a literal makes it. Functions, lists and instances of classes are values. */
export const isPlainRecord = (value: unknown): value is Readonly<Record<string, unknown>> => {
  if (typeof value !== "object" || value === null) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

const merge = (earlier: Readonly<Record<string, unknown>>, later: Readonly<Record<string, unknown>>) => {
  const merged = new Map(Object.entries(earlier))
  for (const [key, value] of Object.entries(later)) {
    const before = merged.get(key)
    merged.set(key, isPlainRecord(before) && isPlainRecord(value) ? merge(before, value) : value)
  }
  return Object.fromEntries(merged)
}

/**
 * Options over options: the later value wins, key by key at every depth, and lists are replaced whole. A later `undefined`
 * stays as such, so that a request goes without that option.
 */
export const deepMerge = <A extends object>(earlier: A, later: object): A =>
  merge(earlier as Readonly<Record<string, unknown>>, later as Readonly<Record<string, unknown>>) as A

/** Records and lists are new at every depth. */
export const deepCopy = <A>(value: A): A => {
  if (Array.isArray(value)) return value.map(deepCopy) as A
  if (!isPlainRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, deepCopy(member)])) as A
}
