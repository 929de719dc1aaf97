/**
 * Finds the pixel size of a PNG, GIF, WebP or JPEG from its header, without decoding the picture.
 * Each reader checks its format's signature and gives undefined for other data, and the first size
 * found is taken.
 */
export interface ImageSize {
  readonly width: number
  readonly height: number
}

/** The measures that a picture's own first bytes tell, in pixels. */
export const imageSize = (bytes: Uint8Array): ImageSize | undefined => {
  // A view of the same memory; the offset matters when the bytes are part of a larger buffer.
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const size = readers.map((read) => read(data)).find((found) => found !== undefined)
  return size && size.width > 0 && size.height > 0 ? size : undefined
}

type Reader = (data: Buffer) => ImageSize | undefined

const png: Reader = (data) =>
  data.length >= 24 && data.readUInt32BE(0) === 0x89504e47
    ? { width: data.readUInt32BE(16), height: data.readUInt32BE(20) }
    : undefined

const gif: Reader = (data) =>
  data.length >= 10 && data.toString("latin1", 0, 4) === "GIF8"
    ? { width: data.readUInt16LE(6), height: data.readUInt16LE(8) }
    : undefined

const webp: Reader = (data) => {
  if (data.length < 30 || data.toString("latin1", 8, 12) !== "WEBP") return undefined
  const kind = data.toString("latin1", 12, 16)
  // Each side is stored less one in 24 bits, so 799 stands for 800.
  if (kind === "VP8X") return { width: data.readUIntLE(24, 3) + 1, height: data.readUIntLE(27, 3) + 1 }
  if (kind === "VP8L") {
    const bits = data.readUInt32LE(21)
    return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
  }
  return { width: data.readUInt16LE(26) & 0x3fff, height: data.readUInt16LE(28) & 0x3fff }
}

/** Its measures stand in the first frame, behind any number of other segments. */
const jpeg: Reader = (data) => {
  if (data.length < 4 || data.readUInt16BE(0) !== 0xffd8) return undefined
  // The bound keeps the last byte read, at place + 8, inside the data.
  for (let place = 2; place + 9 < data.length;) {
    const marker = data.readUInt16BE(place)
    if (marker < 0xff01) return undefined
    const isFrame = marker >= 0xffc0 && marker <= 0xffcf && ![0xffc4, 0xffc8, 0xffcc].includes(marker)
    if (isFrame) return { height: data.readUInt16BE(place + 5), width: data.readUInt16BE(place + 7) }
    // The length counts its own two bytes but not the marker's: 16 at place 2 leads to 20.
    place += 2 + data.readUInt16BE(place + 2)
  }
  return undefined
}

const readers: readonly Reader[] = [png, gif, webp, jpeg]
