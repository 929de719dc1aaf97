/** A field of a call, if it holds a text. */
export const textIn = (value: unknown): string => (typeof value === "string" ? value : "")

export const listIn = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

/** "name=value", unless there is no value. */
export const argument = (name: string, value: unknown): readonly string[] =>
  (typeof value === "string" || typeof value === "number") && value !== "" && value !== 0 ? [`${name}=${value}`] : []
