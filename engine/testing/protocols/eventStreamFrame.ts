/*
 * Packs headers and a payload into one binary message: lengths, their checksum, headers, payload,
 * and a checksum over all before it.
 */
import { crc32 } from "node:zlib"

const TEXT = 7

const int = (value: number) => {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}

/**
 * Lengths count characters, so names and values have to be ASCII. A value of 300 gives the length
 * bytes 1 and 44.
 */
const header = ([name, value]: readonly [string, string]) =>
  Buffer.concat([
    Buffer.of(name.length),
    Buffer.from(name),
    Buffer.of(TEXT, value.length >> 8, value.length & 255),
    Buffer.from(value),
  ])

/** A message of the binary streams of AWS, with its two checksums. */
export const eventStreamFrame = (headers: Readonly<Record<string, string>>, payload: string): Uint8Array => {
  const head = Buffer.concat(Object.entries(headers).map(header))
  const body = Buffer.from(payload)
  // The 16 are two lengths and two checksums of 4 bytes each: 10 bytes of headers and 20 of
  // payload make 46.
  const lengths = Buffer.concat([int(head.length + body.length + 16), int(head.length)])
  const message = Buffer.concat([lengths, int(crc32(lengths)), head, body])
  return Buffer.concat([message, int(crc32(message))])
}
