import { join } from "node:path"
import sharp from "sharp"
import { root } from "../step.ts"

/** The application's own picture, from which all others are drawn. */
export const iconFile = join(root, "renderer/public/icon.svg")

const size = 256
const drawn = () =>
  sharp(iconFile, { density: 400 }).resize(size, size, { fit: "contain", background: "#0000" }).png().toBuffer()

/** An icon of Windows: a list with a single picture. */
export const icoOf = async (): Promise<Buffer> => {
  const png = await drawn()
  const head = Buffer.alloc(22)
  head.writeUInt16LE(1, 2)
  head.writeUInt16LE(1, 4)
  // A width and a height of 0 mean 256.
  head.writeUInt16LE(1, 10)
  head.writeUInt16LE(32, 12)
  head.writeUInt32LE(png.length, 14)
  head.writeUInt32LE(head.length, 18)
  return Buffer.concat([head, png])
}

/** An icon of a Mac, with a single picture too. */
export const icnsOf = async (): Promise<Buffer> => {
  const png = await drawn()
  const head = Buffer.alloc(16)
  head.write("icns", 0)
  head.writeUInt32BE(head.length + png.length, 4)
  head.write("ic08", 8)
  head.writeUInt32BE(png.length + 8, 12)
  return Buffer.concat([head, png])
}
