const replacement = Buffer.from("[REDACTED]")

/** The bytes with every occurrence of a secret blanked out, one secret after the other. */
export const redactSecrets = (input: Uint8Array, secrets: readonly string[]): Uint8Array =>
  secrets.reduce(redact, input)

const redact = (input: Uint8Array, secret: string): Uint8Array => {
  const wanted = Buffer.from(secret)
  const bytes = Buffer.from(input.buffer, input.byteOffset, input.byteLength)
  if (wanted.length === 0 || !bytes.includes(wanted)) return input
  const kept: Uint8Array[] = []
  let start = 0
  for (let end = bytes.indexOf(wanted); end !== -1; end = bytes.indexOf(wanted, start)) {
    kept.push(bytes.subarray(start, end), replacement)
    start = end + wanted.length
  }
  return Buffer.concat([...kept, bytes.subarray(start)])
}
