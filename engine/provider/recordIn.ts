import { isPlainRecord } from "./deepMerge.ts"

/** The record that a text holds as JSON. Nothing for any other text, or a value that is none. */
export const recordIn = (text: unknown): Readonly<Record<string, unknown>> | undefined => {
  try {
    const value: unknown = typeof text === "string" ? JSON.parse(text) : undefined
    return isPlainRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}
