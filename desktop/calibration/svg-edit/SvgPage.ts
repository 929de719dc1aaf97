/** A page as it may be edited: read with care, and refused when it holds anything that a browser would run. */
import type { Document, Element } from "@xmldom/xmldom"
import { MAX_SVG_BYTES } from "../stores/calibrationFiles.ts"
import { unwritable } from "./pastedText.ts"
import { parseXml, SVG_NAMESPACE, svgText, withDescendants, withAncestors } from "../../runtime/svg/SvgDocument.ts"

const FORBIDDEN_ELEMENTS: ReadonlySet<string | null> = new Set(
  `script foreignObject iframe object embed audio video animate animateColor animateMotion animateTransform set`.split(
    " ",
  ),
)

export const isTooLarge = (svg: string) => Buffer.byteLength(svg) > MAX_SVG_BYTES

export const readPage = (svg: string): Document => {
  if (svg.trim() === "" || isTooLarge(svg)) throw new Error("SVG source is empty or too large")
  const document = wellFormed(svg)
  validatePage(document)
  return document
}

const wellFormed = (svg: string) => {
  try {
    return parseXml(svg)
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message : String(cause)
    throw new Error(`SVG source is not well formed: ${reason}`, { cause })
  }
}

export const writePage = (document: Document): string => {
  validatePage(document)
  requireWritable(String(document.documentElement))
  const svg = svgText(document)
  if (isTooLarge(svg)) throw new Error("Edited SVG exceeds the size limit")
  return svg
}

/** Nobody sees these signs, so whoever is to take one out needs what stands before it. */
const requireWritable = (svg: string) => {
  const place = svg.search(unwritable)
  if (place === -1) return
  const code = svg.charCodeAt(place).toString(16).toUpperCase().padStart(4, "0")
  throw new Error(`SVG source holds U+${code}, which no page can, after "${svg.slice(Math.max(0, place - 50), place)}"`)
}

const validatePage = ({ doctype, documentElement: root }: Document) => {
  if (doctype) throw new Error("SVG document types are not allowed")
  if (!isSvgRoot(root)) throw new Error("SVG source must have an SVG namespace root")
  for (const element of withDescendants(root)) validateElement(element)
}

/** The parser takes the namespace for granted, browsers don't. */
export const isSvgRoot = (root: Element | null): root is Element =>
  root?.localName === "svg" && root.getAttribute(root.prefix ? `xmlns:${root.prefix}` : "xmlns") === SVG_NAMESPACE

const validateElement = ({ localName, attributes }: Element) => {
  if (FORBIDDEN_ELEMENTS.has(localName)) throw new Error(`SVG element ${localName} is not allowed`)
  for (const { name, localName: local, value } of Array.from(attributes)) {
    if (/^on/i.test(name)) throw new Error("SVG event handler attributes are not allowed")
    if ((local === "href" || name === "href") && beginsScript(value)) {
      throw new Error("SVG javascript links are not allowed")
    }
  }
}

/** Browsers read past blanks and control characters in an address. */
const beginsScript = (address: string) =>
  /^javascript:/i.test(
    Array.from(address.slice(0, 1000))
      .filter((character) => character > " ")
      .join(""),
  )

const positive = (numbers: readonly number[]) => numbers.every((value) => Number.isFinite(value) && value > 0)

export const readCanvas = (root: Element): { readonly width: number; readonly height: number } => {
  const box = numbersIn(root.getAttribute("viewBox") ?? "")
  const [, , width = 0, height = 0] = box
  if (box.length === 4 && box.every(Number.isFinite) && positive([width, height])) return { width, height }
  return { width: positiveNumber(root, "width"), height: positiveNumber(root, "height") }
}

const positiveNumber = (element: Element, name: string): number => {
  const value = numberAttribute(element, name)
  if (!Number.isFinite(value)) throw new Error(`SVG attribute ${name} must be numeric`)
  if (value <= 0) throw new Error(`SVG attribute ${name} must be positive`)
  return value
}

/** Parted by blanks or commas, as lists are in SVG. */
export const numbersIn = (written: string): readonly number[] =>
  written
    .trim()
    .split(/[\s,]+/)
    .map(Number)

/** Not a number when it has a unit; 0 without the attribute. */
export const numberAttribute = (element: Element, name: string): number => Number(element.getAttribute(name) ?? 0)

/** All of one kind in a group, in the order in which they are drawn. */
export const elementsIn = (group: Element, name: string): readonly Element[] =>
  Array.from(withDescendants(group)).filter(({ localName }) => localName === name)

/** The attribute as it applies to the element: its own, or that of the nearest parent that has one, up to an outer one. */
export const inherited = (element: Element, name: string, outer?: Element): string | undefined => {
  for (const each of withAncestors(element)) {
    if (each === outer) return undefined
    const value = each.getAttribute(name)?.trim()
    if (value) return value
  }
  return undefined
}
