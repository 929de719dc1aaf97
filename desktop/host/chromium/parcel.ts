/**
 * Messages between the bridge script and the host: JSON texts, with byte arrays beside them. `openLine.js` does the
 * same on the other side.
 */
export interface Packed {
  readonly text: string
  readonly parts: readonly Uint8Array[]
}

const bytesKey = "\u0000bytes"

export const pack = (message: unknown): Packed => {
  const parts: Uint8Array[] = []
  return { text: JSON.stringify(withoutBytes(message, parts)), parts }
}

/** Before `JSON.stringify`, because a `Buffer` would turn itself into a list of numbers there. */
const withoutBytes = (value: unknown, parts: Uint8Array[]): unknown => {
  if (value instanceof ArrayBuffer) return withoutBytes(new Uint8Array(value), parts)
  if (value instanceof Uint8Array) return { [bytesKey]: parts.push(value) - 1 }
  if (Array.isArray(value)) return value.map((item) => withoutBytes(item, parts))
  if (typeof value !== "object" || value === null || "toJSON" in value) return value
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, withoutBytes(field, parts)]))
}

export const unpack = ({ text, parts }: Packed): unknown =>
  JSON.parse(text, (_key, value: unknown) =>
    typeof value === "object" && value !== null && bytesKey in value ? parts[Number(value[bytesKey])] : value,
  )

/** How many chunks, the length of each, then the chunks. The first one is the text. */
export const wrap = ({ text, parts }: Packed): Buffer => {
  const chunks = [Buffer.from(text), ...parts]
  const head = Buffer.alloc(4 * (chunks.length + 1))
  for (const [index, size] of [chunks.length, ...chunks.map((chunk) => chunk.length)].entries()) {
    head.writeUInt32LE(size, 4 * index)
  }
  return Buffer.concat([head, ...chunks])
}

export const unwrap = (parcel: Buffer): Packed => {
  const count = parcel.readUInt32LE(0)
  let start = 4 * (count + 1)
  const chunks = Array.from({ length: count }, (_, index) => {
    const end = start + parcel.readUInt32LE(4 * (index + 1))
    const chunk = parcel.subarray(start, end)
    start = end
    return chunk
  })
  const [text = Buffer.alloc(0), ...parts] = chunks
  return { text: text.toString("utf8"), parts }
}
