/** A field of a binary record ("protocol buffers"): its number, and a number, a text or a record. */
type Field = readonly [number: number, value: number | string | readonly Field[]]

/**
 * What to record of the network, in the one form of the browser's tracing that can name processes. Pages have nothing to
 * tell, and every other time one of them holds up the end of the recording for five seconds.
 */
export const networkTraceConfig = (maxBytes: number, processes: readonly number[]): string => {
  const producers = processes.map((id): Field => [2, `org.chromium-${id}`])
  const settings: Field = [
    101,
    [
      [1, JSON.stringify({ included_categories: ["netlog"], excluded_categories: ["*"] })],
      [3, 1], // as JSON
    ],
  ]
  const categories: Field = [
    113,
    [
      [1, "*"], // without
      [2, "netlog"], // but with
    ],
  ]
  const ring: Field = [
    1,
    [
      [1, Math.ceil(maxBytes / 1024 / 2)], // as text they take twice the room
      [4, 1], // the newest events win
    ],
  ]
  const source = (name: string, ...more: readonly Field[]): Field => [
    2,
    [[1, [[1, name], settings, ...more]], ...producers],
  ]
  // Events lean on names that were told before them. Told again every tenth of a second, they outlive the turning ring.
  const repeatNames: Field = [21, [[1, 100]]]
  const sources = [source("track_event", categories), source("org.chromium.trace_metadata2")]
  return encode([ring, ...sources, repeatNames]).toString("base64")
}

const encode = (fields: readonly Field[]): Buffer =>
  Buffer.concat(
    fields.map(([number, value]) => {
      if (typeof value === "number") return Buffer.concat([integer(number * 8), integer(value)])
      const content = typeof value === "string" ? Buffer.from(value) : encode(value)
      return Buffer.concat([integer(number * 8 + 2), integer(content.length), content])
    }),
  )

/** Seven bits in each byte, the lowest first; the eighth says that more follow. */
const integer = (value: number): Buffer =>
  value < 128 ? Buffer.of(value) : Buffer.concat([Buffer.of((value % 128) + 128), integer(Math.floor(value / 128))])
