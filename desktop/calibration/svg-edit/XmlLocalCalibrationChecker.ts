/** Counts what is wrong with a page, at once and without the presentation runtime. */
import type { Element } from "@xmldom/xmldom"
import { parseXml, withDescendants } from "../../runtime/svg/SvgDocument.ts"
import { isSvgRoot, isTooLarge, readCanvas } from "./SvgPage.ts"

const SAFE_IMAGE =
  /^(?:data:image\/(?:png|jpeg|webp|gif);base64,[A-Za-z0-9+/]+={0,2}|\.\.\/(?:images|sources\/extracted-images)\/(?:[A-Za-z0-9._~-]|%[0-9A-Fa-f]{2})+)$/

interface Counts {
  readonly errorCount: number
  readonly warningCount: number
}

const unreadable: Counts = { errorCount: 1, warningCount: 0 }

export class XmlLocalCalibrationChecker {
  check(svg: string): Counts {
    if (svg.trim() === "" || isTooLarge(svg)) return unreadable
    try {
      return countIssues(parseXml(svg).documentElement)
    } catch {
      return unreadable
    }
  }
}

const countIssues = (root: Element | null): Counts => {
  if (!isSvgRoot(root)) return unreadable
  const canvas = readCanvas(root)
  const elements = Array.from(withDescendants(root))
  const outside = elements.filter((element) => !hasValidBounds(element, canvas))
  const unsafe = elements.filter((element) => element.localName === "image" && !SAFE_IMAGE.test(referenceOf(element)))
  const filtered = elements.filter((element) => element.localName === "g" && element.hasAttribute("filter"))
  return { errorCount: outside.length + unsafe.length, warningCount: filtered.length }
}

const referenceOf = (image: Element) => image.getAttribute("href") ?? image.getAttribute("xlink:href") ?? ""

const hasValidBounds = (element: Element, canvas: { readonly width: number; readonly height: number }): boolean => {
  const bounds = element.getAttribute("data-pptx-bounds")
  if (!bounds) return true
  const numbers = bounds
    .trim()
    .split(/[\s,]+/)
    .map(Number)
  const [x = -1, y = -1, width = 0, height = 0] = numbers
  const isBox = numbers.length === 4 && numbers.every(Number.isFinite) && width > 0 && height > 0
  return isBox && x >= 0 && y >= 0 && x + width <= canvas.width && y + height <= canvas.height
}
