import { isPlainRecord } from "./deepMerge.ts"
import { readObject } from "./readObject.ts"

/** The record that a text holds as JSON. Nothing for any other text, or a value that is none. */
export const recordIn = (text: unknown): Readonly<Record<string, unknown>> | undefined => {
  const value: unknown = typeof text === "string" ? readObject(text) : undefined
  return isPlainRecord(value) ? value : undefined
}
