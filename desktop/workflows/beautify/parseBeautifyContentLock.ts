import { basename } from "node:path"
import {
  beautifyContentLockSchema,
  type BeautifyContentLock,
  type BeautifyIdentity,
  type BeautifySlideLock,
} from "@vantelo/contracts/beautify"
import { sha256 } from "../../files/sha256.ts"
import {
  type IntakeFont,
  type IntakeIdentity,
  intakeIdentitySchema,
  type IntakeLibrary,
  intakeLibrarySchema,
  type IntakeSlide,
} from "./intakeFiles.ts"
import { stringsFor } from "./slideWords.ts"

export interface IntakeFiles {
  readonly identity: unknown
  readonly library: unknown
  readonly sourceFileName: string
  readonly sourceDigest: string
}

/** Keeps what a deck says, from what the skill pack has read of it. */
export const parseBeautifyContentLock = (input: IntakeFiles): BeautifyContentLock => {
  const identity = intakeIdentitySchema.parse(input.identity)
  const library = intakeLibrarySchema.parse(input.library)
  requireSameDeck(identity, library)
  const slides = library.slides.map(lockedSlide)
  const { width, height } = library.canvas_px
  return beautifyContentLockSchema.parse({
    schemaVersion: 1,
    sourceFileName: input.sourceFileName,
    sourceDigest: input.sourceDigest,
    contentDigest: contentDigest(library.slide_count, slides),
    canvas: { width, height, aspect: identity.canvas.aspect },
    slideCount: library.slide_count,
    slides,
    identity: lookOf(identity, slides),
  })
}

const requireSameDeck = ({ slide_count: count, canvas }: IntakeIdentity, library: IntakeLibrary) => {
  if (count !== library.slide_count) throw new Error("Beautify intake slide counts do not match")
  const { width, height } = library.canvas_px
  if (canvas.width_px !== width || canvas.height_px !== height) {
    throw new Error("Beautify intake canvas facts do not match")
  }
}

/** Pictures are named by their files alone, since these move to the project's folder of images. */
export const lockedSlide = (slide: IntakeSlide): BeautifySlideLock => ({
  slideNumber: slide.slide_index,
  pageType: slide.page_type,
  texts: slide.slots.map(({ slot_id: id, text, written }) => ({ id, text, ...(written && { written }) })),
  tables: slide.tables.map(({ table_id: id, rows }) => ({
    id,
    cells: rows.flatMap(({ cells }) => cells.map(({ row, col, text }) => ({ row, col, text }))),
  })),
  charts: slide.charts.map(({ chart_id: id, categories, series }) => ({
    id,
    categories,
    series: series.map(({ name, values }) => ({ name, values })),
  })),
  diagrams: slide.diagrams.map(({ diagram_id: id, text_items: textItems }) => ({ id, textItems })),
  ...(slide.parts && { parts: slide.parts }),
  pictures: slide.pictures.map(({ file, ...place }) => ({ file: basename(file), ...place })),
  ...(slide.lost_pictures && { lostPictures: slide.lost_pictures }),
  ...(slide.notes && { notes: slide.notes }),
  ...(slide.hidden && { hidden: true }),
  ...(slide.links.length > 0 && { links: slide.links }),
})

/** Of the words and numbers alone, with their keys in this order. */
const contentDigest = (slideCount: number, slides: readonly BeautifySlideLock[]) => {
  const content = slides.map(({ slideNumber, pageType, texts, tables, charts, diagrams }) => ({
    slideNumber,
    pageType,
    texts: texts.map(({ id, text }) => ({ id, text })),
    tables,
    charts,
    diagrams,
  }))
  return sha256(JSON.stringify({ slideCount, slides: content }))
}

const lookOf = ({ theme, observed }: IntakeIdentity, slides: readonly BeautifySlideLock[]): BeautifyIdentity => {
  const isWide = isEastAsian(slides)
  const [titleFont, bodyFont] = [theme.fonts.title, theme.fonts.body].map((font) => preferredFont(font, isWide))
  const { title: titleSizePt, body: bodySizePt } = theme.sizes
  return {
    themeColors: uniqueColors(Object.values(theme.palette)),
    observedColors: uniqueColors(observed.colors.map(({ value }) => value)),
    ...(titleFont && { titleFont }),
    ...(bodyFont && { bodyFont }),
    observedFonts: [...observed.fonts.latin, ...observed.fonts.ea].map(({ value }) => value.trim()).filter(Boolean),
    ...(titleSizePt && { titleSizePt }),
    ...(bodySizePt && { bodySizePt }),
    observedSizesPt: observed.sizes_pt
      .map((size) => (typeof size === "number" ? size : size.value))
      .filter((size) => size > 0),
  }
}

/** The plan that is made of them holds no more. */
const MOST_COLORS = 12

/** Each once, in capitals, as it comes first. What is no plain colour is left out. */
export const uniqueColors = (values: readonly string[]): string[] => {
  const colors = values.filter((value) => /^#[0-9a-f]{6}$/i.test(value)).map((value) => value.toUpperCase())
  return [...new Set(colors)].slice(0, MOST_COLORS)
}

/** Chinese, Japanese and Korean decks are set in the font for their own characters. */
const preferredFont = ({ latin, ea }: IntakeFont, isWide: boolean): string | undefined =>
  (isWide ? ea?.trim() || latin?.trim() : latin?.trim() || ea?.trim()) || undefined

const wide = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu

/** A character of these says as much as a few letters. */
const isEastAsian = (slides: readonly BeautifySlideLock[]) => {
  const text = slides.flatMap(stringsFor).join("")
  return (text.match(wide)?.length ?? 0) * 3 > (text.match(/\p{Script=Latin}/gu)?.length ?? 0)
}
