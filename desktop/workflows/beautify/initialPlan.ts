import type { BeautifyContentLock, BeautifyPlan, BeautifySlideLock, BeautifyWarning } from "@vantelo/contracts/beautify"
import { stringsFor } from "./slideWords.ts"

/** A design like the one that the deck has. The same lock always gives the same plan. */
export const initialPlan = ({
  contentDigest,
  slideCount,
  canvas,
  slides,
  identity,
}: BeautifyContentLock): BeautifyPlan => {
  const { themeColors, observedColors, observedFonts, observedSizesPt, titleFont, bodyFont, bodySizePt } = identity
  const colors = themeColors.length > 0 ? themeColors : observedColors
  const isSeen = observedFonts.length > 0 || observedSizesPt.length > 0
  const fonts = { title: titleFont ?? observedFonts[0], body: bodyFont ?? observedFonts[0] }
  return {
    schemaVersion: 1,
    revision: 0,
    status: "draft",
    contentDigest,
    pageCount: slideCount,
    canvas: { width: canvas.width, height: canvas.height },
    visualStyle: "source-faithful",
    density: "balanced",
    palette: {
      mode: themeColors.length > 0 ? "source-theme" : "source-observed",
      colors: colors.length > 0 ? colors : ["#FFFFFF", "#111827"],
    },
    typography: {
      mode: isSeen ? "source-observed" : "source-theme",
      // Titles without a font of their own follow the text, also when its user names another font.
      ...(fonts.title && fonts.title !== fonts.body && { titleFont: fonts.title }),
      ...(fonts.body && { bodyFont: fonts.body }),
      bodySizePx: bodySizeOf(observedSizesPt[0] ?? bodySizePt, canvas.height),
    },
    warnings: slides.flatMap(warningsFor),
    acceptedWarningCodes: [],
  }
}

/** Of pages in either format. */
const PAGE_HEIGHT = 720

/** Old slides may measure less than the new pages, or more. Their text grows with them. */
const bodySizeOf = (points: number | undefined, slideHeight: number) => {
  if (!points) return 24
  return Math.min(64, Math.max(12, (points * 4 * PAGE_HEIGHT) / (3 * slideHeight)))
}

const MOST_CHARACTERS = 700

const details: Readonly<Record<BeautifyWarning["code"], string>> = {
  dense_content: "The source page is dense and must be redesigned without repagination.",
  data_heavy: "Multiple native data objects must be regenerated on the same page.",
  diagram_redraw: "Diagram wording and relationships are locked, but native SmartArt is not preserved.",
  lost_picture: "A picture has a format that the new page can't show.",
}

/** What is hard to redraw faithfully. The user accepts each before it is tried. */
export const warningsFor = (slide: BeautifySlideLock): readonly BeautifyWarning[] => {
  const { slideNumber, tables, charts, diagrams, lostPictures } = slide
  const found: Readonly<Record<BeautifyWarning["code"], boolean>> = {
    dense_content: stringsFor({ ...slide, charts: [] }).join("").length > MOST_CHARACTERS,
    data_heavy: tables.length + charts.length > 1,
    diagram_redraw: diagrams.length > 0,
    lost_picture: lostPictures !== undefined,
  }
  const codes = (Object.keys(found) as BeautifyWarning["code"][]).filter((code) => found[code])
  return codes.map((code) => ({ code, slideNumber, detail: details[code] }))
}
