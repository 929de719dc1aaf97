import { type Document, DOMParser, type Element, MIME_TYPE, type Node, XMLSerializer } from "@xmldom/xmldom"

export const SVG_NAMESPACE = "http://www.w3.org/2000/svg"

/** Any remark of the parser is an error: what it would repair, others read differently. */
export const parseXml = (text: string): Document => {
  const onError = (_level: string, message: string) => {
    throw new Error(String(message).split("\n")[0])
  }
  return new DOMParser({ onError }).parseFromString(text, MIME_TYPE.XML_SVG_IMAGE)
}

/** Reads a page. What isn't well-formed is refused with the place where it breaks. */
export const parseSvg = (text: string): Document => {
  if (/<!(?:DOCTYPE|ENTITY)/i.test(text)) throw new Error("A page has no document type and no entities")
  const document = parseXml(text)
  if (document.documentElement?.localName !== "svg") throw new Error("The page's root element must be <svg>")
  return document
}

export const svgText = (document: Document): string =>
  new XMLSerializer().serializeToString(document, { requireWellFormed: true })

const isElement = (node: Node): node is Element => node.nodeType === 1

export const childrenOf = (element: Element): readonly Element[] => Array.from(element.childNodes).filter(isElement)

/** The element and all below it, in the order in which they are drawn. */
export function* withDescendants(element: Element): Generator<Element, void, undefined> {
  // Not by recursion: a page can be nested more deeply than the stack.
  const waiting = [element]
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    yield next
    waiting.push(...childrenOf(next).toReversed())
  }
}
