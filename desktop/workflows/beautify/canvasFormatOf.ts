import type { BeautifyContentLock } from "@vantelo/contracts/beautify"
import { CANONICAL_VIEWBOX } from "../../lifecycle/generation/pageRequirements.ts"

/** So much wider or narrower a slide may become. It takes in all that lies between the two formats. */
const MOST_CHANGE = 1.16

const formats = [...CANONICAL_VIEWBOX].map(([name, viewBox]) => {
  const [, , width = 1, height = 1] = viewBox.split(" ").map(Number)
  return { name, aspect: width / height }
})

/** The format that comes nearest to the shape of the old slides. None for decks of another kind, such as upright ones. */
export const canvasFormatOf = ({ aspect }: BeautifyContentLock["canvas"]): string | undefined => {
  const changes = formats.map((format) => ({ ...format, change: Math.exp(Math.abs(Math.log(aspect / format.aspect))) }))
  const [nearest] = changes.toSorted((one, other) => one.change - other.change)
  return nearest && nearest.change <= MOST_CHANGE ? nearest.name : undefined
}
