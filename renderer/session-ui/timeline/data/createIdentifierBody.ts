type RandomBytes = (count: number) => Uint8Array

const LENGTH = 26
const timeLength = 12
const alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"

export const secureBytes: RandomBytes = (count) => crypto.getRandomValues(new Uint8Array(count))

const bytesToHex = (bytes: readonly number[]) => bytes.map((byte) => byte.toString(16).padStart(2, "0")).join("")

const randomBase62 = (count: number, randomBytes: RandomBytes) =>
  Array.from(randomBytes(count), (byte) => alphabet[byte % alphabet.length]).join("")

/**
 * Makes what follows the prefix of an engine identifier: the time and a counter, so that identifiers sort by their age,
 * then random letters. Each maker counts for itself.
 */
export const createIdentifierBody = (randomBytes: RandomBytes = secureBytes) => {
  let lastTimestamp = 0
  let counter = 0
  return (isDescending = false): string => {
    const now = Date.now()
    if (now !== lastTimestamp) {
      lastTimestamp = now
      counter = 0
    }
    counter += 1
    const ascending = BigInt(now) * 4096n + BigInt(counter)
    const value = isDescending ? ~ascending : ascending
    const bytes = [40n, 32n, 24n, 16n, 8n, 0n].map((shift) => Number((value >> shift) & 255n))
    return bytesToHex(bytes) + randomBase62(LENGTH - timeLength, randomBytes)
  }
}
