import { readFileSync } from "node:fs"

/** A text of this folder, the same on every system. */
export const text = (name: string): string =>
  readFileSync(new URL(`${name}.md`, import.meta.url), "utf8").replaceAll("\r\n", "\n")

/** The same with a carriage return at the end of each line. */
export const textWithReturns = (name: string): string => text(name).replaceAll("\n", "\r\n")
