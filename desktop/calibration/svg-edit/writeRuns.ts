import type { Text } from "@xmldom/xmldom"
import { type Change, changesBetween } from "./changesBetween.ts"
import { shownTexts } from "./textLines.ts"

const change = (texts: readonly string[], { start, end, inserted }: Change): readonly string[] => {
  const ends = texts.map((_, index) => texts.slice(0, index + 1).join("").length)
  // Words typed between two runs continue the first; words that take the place of others get their look.
  const target = ends.findIndex((reach) => (end > start ? reach > start : reach >= start))
  return texts.map((text, index) => {
    const from = ends[index]! - text.length
    const left = text.slice(0, Math.max(0, start - from))
    const right = text.slice(Math.max(0, end - from))
    return left + (index === target ? inserted : "") + right
  })
}

/** Replaces only what differs, so that a bold number stays bold when the words around it change. */
export const writeRuns = (nodes: readonly Text[], value: string) => {
  const shown = shownTexts(nodes)
  // From the last on: what stands before a change keeps its place.
  const written = changesBetween(shown.join(""), value).reduceRight(change, shown)
  for (const [index, node] of nodes.entries()) if (written[index] !== shown[index]) node.data = written[index]!
}
