import type { Element, Text } from "@xmldom/xmldom"
import { isRightToLeft, readsLeftwards, readsLeftwardsAmong } from "../../runtime/svg/direction.ts"
import { parseSvg, svgText } from "../../runtime/svg/SvgDocument.ts"
import { listMarkOf, readParagraphs } from "./paragraphs.ts"
import { anchorOf, sizeIn } from "./textLines.ts"

/** Signs that nobody sees: what stands between them is read one way, whatever the page says and whatever is around it. */
const [rightwards, leftwards, end] = ["\u2066", "\u2067", "\u2069"]

/** Between the blanks at the ends of a line, which would take room otherwise. */
const enclose = (nodes: readonly Text[], begin: string) => {
  const written = nodes.filter(({ data }) => data.trim() !== "")
  if (written.length === 0) return
  written[0]!.data = written[0]!.data.replace(/^\s*/, `$&${begin}`)
  written.at(-1)!.data = written.at(-1)!.data.replace(/\s*$/, `${end}$&`)
}

/** The items of a list are read one way, and so are other lines of one size: in the deck they are one paragraph. */
const settle = (text: Element, othersDo: boolean) => {
  // Only on the left the deck makes real bullets of marks.
  const markOf = (words: string) => (anchorOf(text) === "start" ? listMarkOf(words) : "")
  const alike = Map.groupBy(readParagraphs(text), ({ words, lines }) => markOf(words) !== "" || sizeIn(lines[0]!.owner))
  for (const paragraphs of alike.values()) {
    const words = paragraphs.map((each) => each.words.slice(markOf(each.words).length)).join(" ")
    const begin = readsLeftwardsAmong(words, othersDo) ? leftwards : rightwards
    for (const { nodes } of paragraphs.flatMap(({ lines }) => lines)) enclose(nodes, begin)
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
  for (const text of texts) if (othersDo || isRightToLeft(text.textContent ?? "")) settle(text, othersDo)
  return svgText(document)
}
