import type { BeautifyContentLock, BeautifySlideLock } from "@vantelo/contracts/beautify"
import { MOST_EDITABLE_ELEMENTS } from "@vantelo/contracts/slideEditing"
import { MOST_BEAUTIFY_PAGES } from "../../lifecycle/project/generatedDeck.ts"
import { UnfitDeck } from "../UnfitDeck.ts"
import { canvasFormatOf } from "./canvasFormatOf.ts"
import { stringsFor } from "./slideWords.ts"

/** Answers in which format the deck will be drawn. */
export const requireRedrawable = ({ slideCount, canvas, slides }: BeautifyContentLock): string => {
  if (slideCount > MOST_BEAUTIFY_PAGES) {
    throw new UnfitDeck("DECK_TOO_LONG", `it has ${slideCount} slides, and ${MOST_BEAUTIFY_PAGES} are the most`)
  }
  const format = canvasFormatOf(canvas)
  if (!format) throw new UnfitDeck("DECK_MISSHAPEN", `its slides measure ${canvas.width} by ${canvas.height}`)
  const full = slides.find((slide) => fewestElements(slide) > MOST_EDITABLE_ELEMENTS)
  if (full) {
    throw new UnfitDeck("DECK_TOO_FULL", `slide ${full.slideNumber} has more than ${MOST_EDITABLE_ELEMENTS} texts`)
  }
  return format
}

/** A page has one for each text and picture, however it is drawn. What a chart says may stand in its data alone. */
const fewestElements = (slide: BeautifySlideLock) => stringsFor({ ...slide, charts: [] }).length + slide.pictures.length
