/** Identifiers with the prefix of their kind: `ses_…` for a session, `msg_…` for a message. */
import * as identifier from "./identifierBody.ts"

const prefixes = {
  job: "job",
  event: "evt",
  session: "ses",
  message: "msg",
  permission: "per",
  question: "que",
  part: "prt",
  pty: "pty",
  tool: "tool",
  workspace: "wrk",
} as const

export type Kind = keyof typeof prefixes
export type Direction = "ascending" | "descending"

/** Ascending ones sort in the order of their making, descending ones the newest first. */
export const create = (prefix: string, direction: Direction, timestamp?: number): string =>
  `${prefix}_${identifier.create(direction === "descending", timestamp)}`

/** A new identifier, or the given one if it is of that kind. */
const ofKind =
  (direction: Direction) =>
  (kind: Kind, given?: string): string => {
    const prefix = prefixes[kind]
    if (given === undefined) return create(prefix, direction)
    if (!given.startsWith(prefix)) throw new Error(`ID ${given} does not start with ${prefix}`)
    return given
  }

export const ascending = ofKind("ascending")
export const descending = ofKind("descending")

/** When an ascending identifier was made, in milliseconds. Only the low 36 bits of the time are left in it. */
export const timestamp = (id: string): number => {
  const body = id.slice(id.indexOf("_") + 1)
  return Number(BigInt(`0x${body.slice(0, 12)}`) / 4096n)
}
