/** Identifiers with the prefix of their kind: `ses_…` for a session, `msg_…` for a message. */
import { randomFillSync } from "node:crypto"

export const prefixes = {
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

const alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"

let lastTimestamp = 0
let counter = 0

/** Only the low 48 bits fit, so the order holds for about two years. */
const timePart = (value: bigint) => BigInt.asUintN(48, value).toString(16).padStart(12, "0")

const randomLength = 14

/** Asking for random bytes takes longer than all the rest, so they are fetched for many identifiers at once. */
const pool = new Uint8Array(256 * randomLength)
let taken = pool.length

const randomPart = () => {
  if (taken === pool.length) {
    randomFillSync(pool)
    taken = 0
  }
  let letters = ""
  for (const end = taken + randomLength; taken < end; taken++) letters += alphabet[pool[taken]! % alphabet.length]
  return letters
}

/** What follows the prefix: 26 characters that sort by the time of their making, or against it. */
export const body = (direction: Direction, timestamp = Date.now()): string => {
  if (timestamp !== lastTimestamp) counter = 0
  lastTimestamp = timestamp
  counter++
  const value = BigInt(timestamp) * 4096n + BigInt(counter)
  return timePart(direction === "descending" ? ~value : value) + randomPart()
}

/** Ascending ones sort in the order of their making, descending ones the newest first. */
export const create = (prefix: string, direction: Direction, timestamp?: number): string =>
  `${prefix}_${body(direction, timestamp)}`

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
