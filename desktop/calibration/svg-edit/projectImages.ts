import { readFile, realpath, stat } from "node:fs/promises"
import { extname, isAbsolute, join, resolve } from "node:path"
import { isInside } from "../../files/paths.ts"
import type { PreviewPictures } from "./PreviewPictures.ts"

/** A page shown as an image loads no files, so its preview has to bring the project's pictures along. */

/** In UTF-16 code units, as text lengths are counted. */
export const MAX_PREVIEW_CHARS = 13_000_000

/** 6 MiB. */
export const MAX_INLINE_IMAGE_BYTES = 6 * 2 ** 20

const INLINEABLE_MIME: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".bmp": "image/bmp",
  ".svg": "image/svg+xml",
}

export interface PageWithImages {
  readonly projectRoot: string
  readonly svg: string
  /** Where relative references start, unless that is the project's folder of pages. */
  readonly baseDir?: string
  /** Makes large pictures smaller. Without it all stay as they are. */
  readonly pictures?: PreviewPictures
}

interface Place {
  readonly project: string
  readonly base: string
  readonly pictures: PreviewPictures | undefined
}

/** The page with its pictures as data URIs. Whatever can't be had or is too large stays a reference. */
export const inlineSvgProjectImages = async ({
  projectRoot,
  svg,
  baseDir,
  pictures,
}: PageWithImages): Promise<string> => {
  const folders = await findPlace(projectRoot, baseDir ?? join(projectRoot, "svg_output"))
  if (!folders) return svg
  const place = { ...folders, pictures }
  const parts: string[] = []
  let end = 0
  let budget = MAX_PREVIEW_CHARS - svg.length
  for (const { index, value } of imageReferences(svg)) {
    const image = await projectImageDataUri(place, value, budget)
    if (!image) continue
    parts.push(svg.slice(end, index), image)
    end = index + value.length
    budget -= image.length - value.length
  }
  return parts.join("") + svg.slice(end)
}

const findPlace = async (projectRoot: string, baseDir: string): Promise<Omit<Place, "pictures"> | undefined> => {
  try {
    return { project: await realpath(projectRoot), base: await realpath(baseDir) }
  } catch {
    return undefined
  }
}

// A tag that never ends is matched up to the end of the page, or the search would start anew at each of many such tags.
const imageTag = /<image\b[^>]*(?:>|$)/gi
const reference = /\b(?:xlink:)?href\s*=\s*(["'])([^"']*)\1/gi

/** Each place of the text where an image tag names its picture. */
const imageReferences = (svg: string) =>
  svg.matchAll(imageTag).flatMap(({ 0: tag, index: start }) => {
    if (!tag.endsWith(">")) return []
    return tag.matchAll(reference).map(({ 0: attribute, 2: value = "", index }) => {
      return { index: start + index + attribute.length - 1 - value.length, value }
    })
  })

const projectImageDataUri = async (place: Place, value: string, budget: number): Promise<string | undefined> => {
  if (budget <= 0 || /^(?:(?:data|https?):|#)/i.test(value)) return undefined
  try {
    const path = decodeURIComponent(value)
    if (path === "" || isAbsolute(path) || path.includes("\\")) return undefined
    const file = await realpath(resolve(place.base, path))
    const mime = INLINEABLE_MIME[extname(file).toLowerCase()]
    if (!mime || !isInside(place.project, file)) return undefined
    const found = await stat(file)
    const reduced = await place.pictures?.reduced(file, found)
    if (reduced) return reduced.length > budget ? undefined : reduced
    const { size } = found
    if (size === 0 || size > MAX_INLINE_IMAGE_BYTES || 4 * Math.ceil(size / 3) > budget) return undefined
    return `data:${mime};base64,${await readFile(file, "base64")}`
  } catch {
    // Malformed escapes, missing files and unreadable ones.
    return undefined
  }
}
