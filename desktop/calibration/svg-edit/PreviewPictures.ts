import type { Stats } from "node:fs"
import { readFile } from "node:fs/promises"

interface PictureSize {
  /** In pixels. */
  readonly longestSide: number
  readonly quality: number
  /** In bytes. Pictures up to this size cost nothing. */
  readonly small: number
}

/** More pixels than a slide has on most screens. */
export const forSlides: PictureSize = { longestSide: 1920, quality: 82, small: 300_000 }

/** For slides, and pictures, that stand in a list. */
export const forLists: PictureSize = { longestSide: 480, quality: 75, small: 40_000 }

/** In pictures: those of the largest deck. */
const mostKnown = 200

const reducible = /\.(?:jpe?g|png|webp)$/i

/** What is there by now, or else the other value: for answers that don't wait for pictures. */
export const ifThere = <Coming, Otherwise>(coming: Coming, otherwise: Otherwise) => Promise.race([coming, otherwise])

/** Photographs as a preview needs them, at most a tenth of what cameras make. Each is made once. */
export class PreviewPictures {
  readonly #wanted: PictureSize
  readonly #known = new Map<string, Promise<string | undefined>>()

  constructor(wanted: PictureSize) {
    this.#wanted = wanted
  }

  /** The picture as a data URI, or nothing when it is best taken as it is. */
  reduced(file: string, { size, mtimeMs }: Pick<Stats, "size" | "mtimeMs">): Promise<string | undefined> {
    if (size <= this.#wanted.small || !reducible.test(file)) return Promise.resolve(undefined)
    const key = `${file}:${size}:${mtimeMs}`
    const picture = this.#known.get(key) ?? reduce(file, size, this.#wanted).catch(() => undefined)
    this.#known.delete(key)
    this.#known.set(key, picture)
    if (this.#known.size > mostKnown) this.#known.delete(this.#known.keys().next().value!)
    return picture
  }
}

const reduce = async (file: string, size: number, { longestSide, quality }: PictureSize) => {
  const { default: sharp } = await import("sharp")
  // A deck has many pictures, which fill the processor side by side.
  sharp.concurrency(1)
  const picture = sharp(await readFile(file), { failOn: "error" })
  const { hasAlpha, pages = 1 } = await picture.metadata()
  if (pages > 1) return undefined
  const sized = picture.autoOrient().resize(longestSide, longestSide, { fit: "inside", withoutEnlargement: true })
  const bytes = await (hasAlpha ? sized.webp({ quality, effort: 0 }) : sized.jpeg({ quality })).toBuffer()
  return bytes.length < size ? `data:image/${hasAlpha ? "webp" : "jpeg"};base64,${bytes.toString("base64")}` : undefined
}
