import type { Element } from "@xmldom/xmldom"
import { inlineStyles } from "./inlineStyles.ts"
import { parseSvg, svgText, withAncestors, withDescendants, XLINK_NAMESPACE } from "./SvgDocument.ts"
import { plainColor } from "./svgColor.ts"
import { plainLength } from "./svgLength.ts"
import { TextWidths, type FontMetrics } from "./TextWidths.ts"

export interface CanonicalizeOptions {
  /** The measures of a picture that the page refers to, if they can be known. */
  readonly imageSize?: (reference: string) => { readonly width: number; readonly height: number } | undefined
  /** Without them texts get no boxes. */
  readonly metrics?: FontMetrics | undefined
}

/**
 * Writes a page as its editor reads it: attributes in place of styles, plain numbers, colours in hexadecimal digits, an id
 * on everything that can be edited, and the size of each text. It looks the same, and doing it again changes nothing.
 */
export const canonicalizeSvg = (svg: string, { imageSize, metrics }: CanonicalizeOptions = {}): string => {
  const document = parseSvg(svg)
  const elements = Array.from(withDescendants(document.documentElement as Element))
  inlineStyles(elements)
  for (const element of elements) {
    renameLinks(element)
    writeColors(element)
  }
  writeLengths(document.documentElement as Element)
  for (const element of elements) if (element.localName === "image") completeImage(element, imageSize)
  settleIds(elements)
  if (metrics) measureTexts(elements, new TextWidths(metrics))
  return svgText(document)
}

const renameLinks = (element: Element) => {
  const old = element.getAttributeNS(XLINK_NAMESPACE, "href") || element.getAttribute("xlink:href")
  if (!old) return
  if (!element.hasAttribute("href")) element.setAttribute("href", old)
  element.removeAttributeNS(XLINK_NAMESPACE, "href")
  element.removeAttribute("xlink:href")
}

/** Each colour with the attribute that says how far it covers. */
const colors = {
  fill: "fill-opacity",
  stroke: "stroke-opacity",
  "stop-color": "stop-opacity",
  "flood-color": "flood-opacity",
}

const writeColors = (element: Element) => {
  for (const [name, opacityName] of Object.entries({ ...colors, color: "" })) {
    const plain = plainColor(element.getAttribute(name) ?? "none")
    if (!plain) continue
    element.setAttribute(name, plain.color)
    if (plain.opacity === undefined || !opacityName) continue
    const earlier = Number.parseFloat(element.getAttribute(opacityName) ?? "1")
    element.setAttribute(opacityName, String(Math.round(plain.opacity * earlier * 1000) / 1000))
  }
}

type Direction = "width" | "height" | "both"

const lengths: Readonly<Record<string, Direction>> = {
  ...{ x: "width", width: "width", cx: "width", rx: "width", x1: "width", x2: "width", dx: "width" },
  ...{ y: "height", height: "height", cy: "height", ry: "height", y1: "height", y2: "height", dy: "height" },
  ...{ r: "both", "stroke-width": "both", "letter-spacing": "both" },
}

/** Percentages of these are of their own box, and mean what they say. */
const relativeToBox = new Set([
  "linearGradient",
  "radialGradient",
  "pattern",
  "filter",
  "mask",
  "clipPath",
  "marker",
  "stop",
])

const writeLengths = (root: Element) => {
  const [, , width = 0, height = 0] = (root.getAttribute("viewBox") ?? "")
    .trim()
    .split(/[\s,]+/)
    .map(Number)
  const wholes = { width, height, both: Math.hypot(width, height) / Math.SQRT2 }
  const fontSizes = new Map<unknown, number>()
  for (const element of withDescendants(root)) {
    const inherited = fontSizes.get(element.parentNode) ?? 16
    const fontSize =
      plainLength(element.getAttribute("font-size") ?? "1em", { fontSize: inherited, whole: inherited }) ?? inherited
    fontSizes.set(element, fontSize)
    if (element.hasAttribute("font-size")) element.setAttribute("font-size", String(fontSize))
    if (relativeToBox.has(element.localName ?? "") || element.localName?.startsWith("fe")) continue
    for (const [name, direction] of Object.entries(lengths)) {
      const length = plainLength(element.getAttribute(name) ?? "", { fontSize, whole: wholes[direction] })
      if (length !== undefined) element.setAttribute(name, String(length))
    }
  }
}

/** A picture keeps its proportions where only one side is given. */
const completeImage = (image: Element, imageSize: CanonicalizeOptions["imageSize"]) => {
  const [width, height] = ["width", "height"].map((side) => Number.parseFloat(image.getAttribute(side) ?? ""))
  if (width! > 0 && height! > 0) return
  const size = imageSize?.(image.getAttribute("href") ?? "")
  if (!size) return
  const scale = width! > 0 ? width! / size.width : height! > 0 ? height! / size.height : 1
  image.setAttribute("width", String(Math.round(size.width * scale * 1000) / 1000))
  image.setAttribute("height", String(Math.round(size.height * scale * 1000) / 1000))
}

const validId = /^[A-Za-z_][A-Za-z0-9_.:-]{0,127}$/

/** What people select in the editor. */
const editable = new Set([
  "text",
  "tspan",
  "rect",
  "circle",
  "ellipse",
  "line",
  "polyline",
  "polygon",
  "path",
  "image",
  "g",
])

/** What only other elements show. Parents come before their children here. */
const definitionsAmong = (elements: readonly Element[]): ReadonlySet<unknown> => {
  const definitions = new Set<unknown>()
  for (const element of elements) {
    if (element.localName === "defs" || definitions.has(element.parentNode)) definitions.add(element)
  }
  return definitions
}

/** One id for each element. References follow to the first that bore the old one, as they did before. */
const settleIds = (elements: readonly Element[]) => {
  const taken = new Set(elements.map((element) => element.getAttribute("id") ?? "").filter((id) => validId.test(id)))
  const used = new Set<string>()
  const renamed = new Map<string, string>()
  const definitions = definitionsAmong(elements)
  const numbers = new Map<string, number>()
  const fresh = (stem: string) => {
    let number = (numbers.get(stem) ?? 0) + 1
    while (taken.has(`${stem}-${number}`)) number++
    numbers.set(stem, number)
    return `${stem}-${number}`
  }
  for (const element of elements) {
    const id = element.getAttribute("id") ?? ""
    if (id === "" && (!editable.has(element.localName ?? "") || definitions.has(element))) continue
    if (validId.test(id) && !used.has(id)) {
      used.add(id)
      continue
    }
    const next = fresh(element.localName ?? "element")
    element.setAttribute("id", next)
    if (id !== "" && !used.has(id) && !renamed.has(id)) renamed.set(id, next)
  }
  if (renamed.size > 0) for (const element of elements) redirect(element, renamed)
}

const redirect = (element: Element, renamed: ReadonlyMap<string, string>) => {
  for (const attribute of Array.from(element.attributes)) {
    const { name, value } = attribute
    const target = name === "href" && value.startsWith("#") ? renamed.get(value.slice(1)) : undefined
    if (target) element.setAttribute(name, `#${target}`)
    else if (value.includes("url(")) {
      const redirected = value.replaceAll(/url\((["']?)#([^)"']+)\1\)/g, (all, _quote, id: string) =>
        renamed.has(id) ? `url(#${renamed.get(id)})` : all,
      )
      if (redirected !== value) element.setAttribute(name, redirected)
    }
  }
}

const inheritedValue = (element: Element, name: string): string | undefined => {
  for (const each of withAncestors(element)) {
    const value = each.getAttribute(name)
    if (value) return value
  }
  return undefined
}

/** The editor needs to know how much room a text takes, and can't measure it as the page draws it. */
const measureTexts = (elements: readonly Element[], widths: TextWidths) => {
  for (const element of elements) {
    if (element.localName !== "text" && element.localName !== "tspan") continue
    const size = Number.parseFloat(inheritedValue(element, "font-size") ?? "16")
    const weight = inheritedValue(element, "font-weight") ?? ""
    const font = { families: inheritedValue(element, "font-family") ?? "", size, bold: /bold|[6-9]00/.test(weight) }
    const lines = linesOf(element)
    const width = Math.max(0, ...lines.map((line) => widths.of(line, font)))
    element.setAttribute("data-vantelo-width", String(Math.ceil(width)))
    element.setAttribute("data-vantelo-height", String(Math.ceil(size * 1.25 * Math.max(1, lines.length))))
  }
}

/** A line begins with each part that has a place of its own. */
const linesOf = (text: Element): readonly string[] => {
  const lines = [""]
  for (const node of Array.from(text.childNodes)) {
    const part = node as Element
    const isNewLine = part.nodeType === 1 && (part.hasAttribute("x") || part.hasAttribute("y"))
    const words = (node.textContent ?? "").replaceAll(/\s+/g, " ")
    if (isNewLine && lines.at(-1)?.trim()) lines.push(words)
    else lines.push((lines.pop() ?? "") + words)
  }
  return lines.map((line) => line.trim())
}
