import { sha256Schema, timestampSchema } from "@vantelo/contracts/conventions"

/** What all records of calibration are checked for before they are stored. */

/** Fails with the label of the first text that is blank: `requireFilled({ "Slide ID": slideId })`. */
export const requireFilled = (texts: Readonly<Record<string, string>>): void => {
  for (const [label, text] of Object.entries(texts)) {
    if (text.trim() === "") throw new Error(`${label} is required`)
  }
}

export const isDigest = (text: string): boolean => sha256Schema.safeParse(text).success
export const isTimestamp = (text: string): boolean => timestampSchema.safeParse(text).success
