import type { Element } from "@xmldom/xmldom"
import { isRightToLeft, readsLeftwards, readsLeftwardsAmong } from "../../runtime/svg/direction.ts"
import { parseSvg, svgText } from "../../runtime/svg/SvgDocument.ts"
import { listMarkOf, readParagraphs } from "./paragraphs.ts"

/** Signs that nobody sees: what stands between them is read one way, whatever the page says and whatever is around it. */
const [rightwards, leftwards, end] = ["\u2066", "\u2067", "\u2069"]

const settle = (text: Element, othersDo: boolean) => {
  const paragraphs = readParagraphs(text)
  const items = paragraphs.filter(({ words }) => listMarkOf(words) !== "")
  const list = items.map(({ words }) => words).join(" ")
  for (const paragraph of paragraphs) {
    const words = items.includes(paragraph) ? list : paragraph.words
    const begin = readsLeftwardsAmong(words, othersDo) ? leftwards : rightwards
    for (const { nodes } of paragraph.lines) {
      if (nodes.length === 0) continue
      nodes[0]!.data = begin + nodes[0]!.data
      nodes.at(-1)!.data += end
    }
  }
}

const readable = (svg: string) => {
  try {
    return parseSvg(svg)
  } catch {
    // Its picture shows what is wrong with it.
    return undefined
  }
}

/** Arabic and Hebrew in the order of the deck, which goes by the words. Browsers go only by what the page says of them. */
export const withReadingOrder = (svg: string): string => {
  const document = isRightToLeft(svg) ? readable(svg) : undefined
  if (!document) return svg
  const texts = Array.from(document.getElementsByTagName("text"))
  const othersDo = readsLeftwards(texts.map(({ textContent }) => textContent).join(" "))
  for (const text of texts) settle(text, othersDo)
  return svgText(document)
}
