import { readObject } from "../foundation/network/readObject.ts"
import { isPlainRecord } from "./deepMerge.ts"

/** The record that a text holds as JSON, if there is one. */
export const recordIn = (text: unknown): Readonly<Record<string, unknown>> | undefined => {
  const value: unknown = readObject(text)
  return isPlainRecord(value) ? value : undefined
}
