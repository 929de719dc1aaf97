import { readFile } from "node:fs/promises"
import { join } from "node:path"
import * as z from "zod"
import { MOST_TEMPLATE_PAGES } from "../pages/templateLimits.ts"

/** What the skill pack has read of a sample deck. */

export const IMPORT_FOLDER = join("analysis", "template-import")

const text = z.string().catch("")
const texts = z.array(z.string()).catch([])
const size = (missing: number) => z.number().min(1).max(20_000).catch(missing)

const placeholderSchema = z.object({
  geometry: z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() }),
  semanticRole: text,
})

export type ImportedSlide = z.infer<typeof slideSchema>
const slideSchema = z.object({
  index: z.int().min(1).optional().catch(undefined),
  pageType: text,
  placeholders: z.array(placeholderSchema.optional().catch(undefined)).catch([]),
  layoutPath: text,
  masterPath: text,
  svgFile: text,
})

const sheetSchema = z.object({ path: text, parentPath: text, svgFile: text })

/** Sizes and places are in pixels. */
export type TemplateImport = z.infer<typeof importSchema>
const importSchema = z.object({
  slides: z.array(slideSchema).catch([]),
  slideSize: z.object({ width_px: size(1280), height_px: size(720) }).catch({ width_px: 1280, height_px: 720 }),
  theme: z
    .object({ colors: z.record(z.string(), z.unknown()).catch({}), fonts: z.record(z.string(), z.unknown()).catch({}) })
    .catch({ colors: {}, fonts: {} }),
  layouts: z.array(sheetSchema).catch([]),
  masters: z.array(sheetSchema).catch([]),
  assets: z.object({ common: texts, all: texts }).catch({ common: [], all: [] }),
  retained: texts,
  warnings: texts,
})

/** The slides for which a template has pages. */
export const templateSlides = ({ slides }: TemplateImport): readonly ImportedSlide[] =>
  slides.slice(0, MOST_TEMPLATE_PAGES)

interface ReadImport {
  readonly template: TemplateImport
  /** All that the manifest says, also what nobody here knows. */
  readonly manifest: object
}

export const readTemplateImport = async (draft: string): Promise<ReadImport> => {
  try {
    const text = await readFile(join(draft, IMPORT_FOLDER, "manifest.json"), "utf8")
    const manifest = z.looseObject({}).parse(JSON.parse(text))
    return { template: importSchema.parse(manifest), manifest }
  } catch (cause) {
    throw new Error("Template manifest is invalid", { cause })
  }
}
