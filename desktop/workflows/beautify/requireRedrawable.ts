import type { BeautifyContentLock } from "@vantelo/contracts/beautify"
import { MOST_BEAUTIFY_PAGES } from "../../lifecycle/generation/beautifyRoute.ts"
import { PlanBlocked } from "../PlanBlocked.ts"
import { canvasFormatOf } from "./canvasFormatOf.ts"

/** The deck can't get a new look, whatever is tried. Its user has to pick another. */
export class UnfitDeck extends PlanBlocked {
  override readonly name = "UnfitDeck"

  constructor(reason: string) {
    super(`No content lock can be made of this deck: ${reason}`)
  }
}

/** Answers in which format the deck will be drawn. */
export const requireRedrawable = ({ slideCount, canvas }: BeautifyContentLock): string => {
  if (slideCount > MOST_BEAUTIFY_PAGES) {
    throw new UnfitDeck(`it has ${slideCount} slides, and ${MOST_BEAUTIFY_PAGES} are the most`)
  }
  const format = canvasFormatOf(canvas)
  if (!format) throw new UnfitDeck(`its slides measure ${canvas.width} by ${canvas.height}`)
  return format
}
