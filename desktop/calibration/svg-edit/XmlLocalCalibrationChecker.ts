/** Counts what is wrong with a page, at once and without the presentation runtime. */
import type { Element } from "@xmldom/xmldom"
import { parseXml, withDescendants } from "../../runtime/svg/SvgDocument.ts"
import { declaresBounds, readBounds } from "./moduleBounds.ts"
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

const hasValidBounds = (element: Element, canvas: ReturnType<typeof readCanvas>): boolean => {
  if (!declaresBounds(element)) return true
  const bounds = readBounds(element)
  if (!bounds || bounds.x < 0 || bounds.y < 0) return false
  return bounds.x + bounds.width <= canvas.width && bounds.y + bounds.height <= canvas.height
}
