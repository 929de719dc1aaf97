import type { Document, Element, Node } from "@xmldom/xmldom"
import { isRecord } from "../../files/isRecord.ts"
import { parseXml, SVG_NAMESPACE, withDescendants } from "../../runtime/svg/SvgDocument.ts"

/** A page that stands for a slide of the user's deck. Its carriers stand for the slide's own objects. */

const REF = "data-pptx-source-ref"
const KIND = "data-pptx-replace-with"
const PROXY = "data-pptx-source-proxy"
const PARAGRAPH = "data-paragraph-line-break"

/** What the presentation runtime keeps whole, writes back as data, or as words. */
export type CarrierKind = "text" | "table" | "chart" | "diagram" | "other"

export const parseRoundtripSvg = (svg: string, complaint: string): { document: Document; root: Element } => {
  const document = /<!DOCTYPE/i.test(svg) ? undefined : parsed(svg, complaint)
  const root = document?.documentElement
  if (!document || root?.localName !== "svg" || root.namespaceURI !== SVG_NAMESPACE) throw new Error(complaint)
  return { document, root }
}

const parsed = (svg: string, complaint: string) => {
  try {
    return parseXml(svg)
  } catch (cause) {
    throw new Error(complaint, { cause })
  }
}

/** In the order of the page. */
export const carriersOf = (root: Element): readonly Element[] =>
  [...withDescendants(root)].filter((element) => element.hasAttribute(REF) || element.hasAttribute(PROXY))

export const kindOf = (carrier: Element): CarrierKind => {
  if (carrier.hasAttribute(PROXY)) return "diagram"
  const kind = carrier.getAttribute(KIND)
  if (kind === null) return "text"
  return kind === "table" || kind === "chart" ? kind : "other"
}

/** By this name the plan and the deck know the object. */
export const identityOf = (carrier: Element): string => carrier.getAttribute(REF) ?? carrier.getAttribute("id") ?? ""

/** The lines of an object, as elements. */
export const textsOf = (carrier: Element): readonly Element[] =>
  [...withDescendants(carrier)].filter(({ localName }) => localName === "text")

export const paragraphCountOf = (carrier: Element): number =>
  1 + [...withDescendants(carrier)].filter((each) => each.localName === "tspan" && each.hasAttribute(PARAGRAPH)).length

export const visibleTextOf = (carrier: Element): string =>
  textsOf(carrier)
    .map(({ textContent }) => textContent ?? "")
    .join("\n")
    .trim()

/** The pieces of text that people see, each of which takes one line of a new text. */
export const textNodesOf = (carrier: Element): readonly Node[] =>
  textsOf(carrier)
    .flatMap((text) => [...withDescendants(text)])
    .flatMap(({ childNodes }) => Array.from(childNodes))
    .filter((node) => node.nodeType === node.TEXT_NODE && node.nodeValue?.trim())

export const dataOf = (carrier: Element): Record<string, unknown> => {
  const text = metadataOf(carrier)?.textContent
  if (!text) throw new Error(`Native object metadata is missing: ${identityOf(carrier)}`)
  const data: unknown = JSON.parse(text)
  if (!isRecord(data)) throw new Error(`Native object metadata is invalid: ${identityOf(carrier)}`)
  return data
}

export const replaceData = (carrier: Element, data: Readonly<Record<string, unknown>>): void => {
  const metadata = metadataOf(carrier)
  if (!metadata) throw new Error(`Native object metadata is missing: ${identityOf(carrier)}`)
  metadata.textContent = JSON.stringify(data)
}

const metadataOf = (carrier: Element): Element | undefined =>
  [...withDescendants(carrier)].find(
    (element) => element.localName === "metadata" && element.getAttribute("type") === "application/json",
  )

/** Nothing for whatever is no list. */
export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

/** The text of a table's cell, in whichever of its forms it is written. */
export const cellTextOf = (cell: unknown): string => {
  if (!isRecord(cell)) return ""
  if (typeof cell["text"] === "string") return cell["text"]
  return listOf(cell["paragraphs"]).map(lineOf).join("\n")
}

const lineOf = (paragraph: unknown): string => {
  if (typeof paragraph === "string") return paragraph
  if (!isRecord(paragraph)) return ""
  if (typeof paragraph["text"] === "string") return paragraph["text"]
  const runs = listOf(paragraph["runs"]).filter(isRecord)
  return runs.map(({ text }) => String(text ?? "")).join("")
}
