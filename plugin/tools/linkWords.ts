import type { BeautifyLink } from "@vantelo/contracts/beautify"
import { withDescendants } from "@vantelo/desktop/runtime/svg/SvgDocument"
import { asSeen } from "@vantelo/desktop/workflows/beautify/slideWords"
import type { Element, Node, Text } from "@xmldom/xmldom"

/** Has the words of a page open what they opened on its old slide. They may be broken into other lines: blanks don't count. */
export const linkWords = (page: Element, { text, before, address }: BeautifyLink): void => {
  const words = withoutBlanks(text)
  const earlier = withoutBlanks(before)
  const places = Array.from(withDescendants(page))
    .filter(({ localName }) => localName === "text")
    .flatMap((element) => placesOf(words, signsIn(element)))
  const [best] = places.toSorted((one, other) => sharedEnd(other.before, earlier) - sharedEnd(one.before, earlier))
  for (const [node, signs] of Map.groupBy(best?.signs ?? [], ({ node }) => node)) {
    link(node, signs[0]!.at, signs.at(-1)!.at + 1, address)
  }
}

interface Sign {
  readonly sign: string
  readonly node: Text
  readonly at: number
}

const withoutBlanks = (text: string) => asSeen(text).replaceAll(/\s+/g, "")

/** What is linked already is left out, so that the same words can open several pages. */
const signsIn = (element: Node): readonly Sign[] =>
  Array.from(element.childNodes).flatMap((child) => {
    if (child.nodeType === 1) return (child as Element).localName === "a" ? [] : signsIn(child)
    if (child.nodeType !== 3) return []
    const node = child as Text
    return node.data.split("").flatMap((written, at) => {
      const sign = withoutBlanks(written)
      return sign === "" ? [] : [{ sign, node, at }]
    })
  })

const placesOf = (words: string, signs: readonly Sign[]) => {
  const said = signs.map(({ sign }) => sign).join("")
  const places: { readonly before: string; readonly signs: readonly Sign[] }[] = []
  for (let at = said.indexOf(words); at >= 0 && words !== ""; at = said.indexOf(words, at + words.length)) {
    places.push({ before: said.slice(0, at), signs: signs.slice(at, at + words.length) })
  }
  return places
}

/** How many signs two texts have in common at their ends. */
const sharedEnd = (one: string, other: string) => {
  let length = 0
  while (length < Math.min(one.length, other.length) && one.at(-1 - length) === other.at(-1 - length)) length++
  return length
}

const link = (node: Text, start: number, end: number, address: string) => {
  const words = node.splitText(start)
  words.splitText(end - start)
  const element = node.ownerDocument!.createElementNS((node.parentNode as Element).namespaceURI, "a")
  element.setAttribute("href", address)
  element.setAttribute("text-decoration", "underline")
  words.parentNode!.replaceChild(element, words)
  element.appendChild(words)
}
