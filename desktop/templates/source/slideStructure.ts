import { lstat, readFile } from "node:fs/promises"
import { join } from "node:path"
import { SVG_NAMESPACE } from "../../runtime/svg/SvgDocument.ts"
import { requireOwnedFolder } from "../ownedFolder.ts"
import { pageRoleOf } from "./pageRoleOf.ts"
import { sanitizeSvg } from "./sanitizeSvg.ts"
import { IMPORT_FOLDER, type ImportedSlide, type TemplateImport } from "./TemplateImport.ts"

const LARGEST_LAYER = 2 * 2 ** 20
const MOST_PLACEHOLDERS = 40

export interface Size {
  readonly width: number
  readonly height: number
}

export interface SlidePictures {
  readonly draft: string
  readonly template: TemplateImport
  readonly references: ReadonlyMap<string, string>
  /** Of the pages that are to be drawn. The deck may have its own, of the same shape. */
  readonly canvas: Size
}

/** What a slide looks like, with its master and its layout and without its words. */
export const slideStructure = async (pictures: SlidePictures, slide: ImportedSlide): Promise<string> => {
  const { template, canvas } = pictures
  const layers = await Promise.all(layersOf(template, slide).map((layer) => readLayer(pictures, layer)))
  const drawn = layers.join("") || placeholders(template, slide)
  const scale = Math.round((canvas.width / template.slideSize.width_px) * 10_000) / 10_000
  const content = scale === 1 ? drawn : `<g transform="scale(${scale})">${drawn}</g>`
  return `<svg xmlns="${SVG_NAMESPACE}" viewBox="0 0 ${canvas.width} ${canvas.height}">${content}</svg>`
}

interface Layer {
  readonly kind: "master" | "layout" | "slide"
  readonly file: string
}

const layersOf = ({ layouts, masters }: TemplateImport, slide: ImportedSlide): readonly Layer[] => {
  const layout = layouts.find(({ path }) => path !== "" && path === slide.layoutPath)
  const masterPath = slide.masterPath || layout?.parentPath
  const master = masters.find(({ path }) => path !== "" && path === masterPath)
  const layers = [
    { kind: "master", file: master?.svgFile ?? "" },
    { kind: "layout", file: layout?.svgFile ?? "" },
    { kind: "slide", file: slide.svgFile },
  ] as const
  return layers.filter(({ file }) => file !== "")
}

const readLayer = async ({ draft, references }: SlidePictures, { kind, file }: Layer): Promise<string> => {
  if (!/^[\w.-]+\.svg$/.test(file)) throw new Error("Template visual evidence filename is invalid")
  const folder = await requireOwnedFolder(join(draft, IMPORT_FOLDER), "svg")
  const entry = await lstat(join(folder, file))
  if (!entry.isFile() || entry.size > LARGEST_LAYER) {
    throw new Error("Template visual evidence must be a bounded real file")
  }
  const svg = sanitizeSvg(await readFile(join(folder, file), "utf8"), references)
  const body = /^\s*<svg\b[^>]*>([^]*)<\/svg\s*>\s*$/i.exec(svg)?.[1]?.trim() ?? ""
  return body && `<g data-template-source-layer="${kind}">${body}</g>`
}

/** For a slide of which there is no picture. */
const placeholders = ({ slideSize }: TemplateImport, slide: ImportedSlide): string =>
  slide.placeholders
    .filter((each) => each !== undefined)
    .slice(0, MOST_PLACEHOLDERS)
    .map(({ geometry, semanticRole }) => {
      const [x, width] = within(geometry.x, geometry.width, slideSize.width_px)
      const [y, height] = within(geometry.y, geometry.height, slideSize.height_px)
      if (width <= 0 || height <= 0) return ""
      return `<rect x="${x}" y="${y}" width="${width}" height="${height}" data-role="${pageRoleOf(semanticRole)}"/>`
    })
    .join("")

const within = (start: number, extent: number, whole: number) => {
  const from = Math.min(Math.max(start, 0), whole)
  return [from, Math.min(Math.max(start + extent, 0), whole) - from].map(Math.round) as [number, number]
}
