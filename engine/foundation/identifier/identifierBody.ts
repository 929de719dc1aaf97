/** The body of every identifier that the engine makes: 26 characters that sort by the time of their making. */
import { randomBytes } from "node:crypto"

const alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"

let lastTimestamp = 0
let counter = 0

/** Only the low 48 bits fit, so the order holds for about two years. */
const timePart = (value: bigint) => BigInt.asUintN(48, value).toString(16).padStart(12, "0")

const randomPart = () => Array.from(randomBytes(14), (byte) => alphabet[byte % alphabet.length]).join("")

/** Descending bodies sort the newest first. */
export const create = (descending: boolean, timestamp = Date.now()): string => {
  if (timestamp !== lastTimestamp) counter = 0
  lastTimestamp = timestamp
  counter++
  const value = BigInt(timestamp) * 4096n + BigInt(counter)
  return timePart(descending ? ~value : value) + randomPart()
}

export const ascending = (): string => create(false)
export const descending = (): string => create(true)
