import { formatPatch, structuredPatch } from "diff"

/** A patch of a file that changes nothing. Hunks can follow it. */
export const emptyPatch = (file: string): string =>
  formatPatch(structuredPatch(file, file, "", "", "", "", { context: 0 }))
