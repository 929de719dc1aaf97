import type { BeautifyContentLock } from "@vantelo/contracts/beautify"
import { MOST_BEAUTIFY_PAGES } from "../../lifecycle/generation/beautifyRoute.ts"
import { UnfitDeck } from "../UnfitDeck.ts"
import { canvasFormatOf } from "./canvasFormatOf.ts"

/** Answers in which format the deck will be drawn. */
export const requireRedrawable = ({ slideCount, canvas }: BeautifyContentLock): string => {
  if (slideCount > MOST_BEAUTIFY_PAGES) {
    throw new UnfitDeck("DECK_TOO_LONG", `it has ${slideCount} slides, and ${MOST_BEAUTIFY_PAGES} are the most`)
  }
  const format = canvasFormatOf(canvas)
  if (!format) throw new UnfitDeck("DECK_MISSHAPEN", `its slides measure ${canvas.width} by ${canvas.height}`)
  return format
}
