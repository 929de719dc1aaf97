import { Predicate } from "effect"

/** The record or list that a text holds as JSON, or that is given as it is. */
export const readObject = (input: unknown): any => {
  if (typeof input !== "string") return typeof input === "object" && input !== null ? input : undefined
  try {
    const value: unknown = JSON.parse(input)
    return typeof value === "object" && value !== null ? value : undefined
  } catch {
    return undefined
  }
}

/** The record that a text holds as JSON, if there is one. */
export const recordIn = (text: unknown): Readonly<Record<string, unknown>> | undefined => {
  const value: unknown = typeof text === "string" ? readObject(text) : undefined
  return Predicate.isObject(value) ? value : undefined
}
