import type { Element } from "@xmldom/xmldom"
import { childrenOf, withAncestors, withDescendants } from "../../runtime/svg/SvgDocument.ts"
import { plainLength } from "../../runtime/svg/svgLength.ts"
import { differenceOf, isReplaceable, type StructureRules, structureOf } from "./pageStructure.ts"

/** Whether each text of a page has at most other lines than in the template, and these within its area. */
export const safeWrapping = (template: Element, page: Element, rules: StructureRules): boolean => {
  const [texts, written] = [textsOf(template), textsOf(page)]
  return texts.length === written.length && texts.every((text, index) => wraps(text, written[index]!, template, rules))
}

/** Those that stay in their places, whatever the page shows as its pictures and charts. */
const textsOf = (element: Element): readonly Element[] => {
  if (element.localName === "text") return [element]
  return isReplaceable(element) ? [] : childrenOf(element).flatMap(textsOf)
}

const wraps = (text: Element, written: Element, template: Element, rules: StructureRules) => {
  if (differenceOf(structureOf(text, rules), structureOf(written, rules)) === undefined) return true
  const lines = linesOf(written)
  const allowed = new Set(["{}", ...linesOf(text).map((line) => formatOf(line, rules))])
  return (
    lines.every((line) => allowed.has(formatOf(line, rules)) && childrenOf(line).every(isLine)) &&
    wrappingPositions(text, lines, template)
  )
}

const isLine = ({ localName }: Element) => localName === "tspan"
const linesOf = (text: Element) => [...withDescendants(text)].filter(isLine)

const formatOf = (line: Element, rules: StructureRules) => {
  const { x: _x, y: _y, dx: _dx, dy: _dy, ...format } = structureOf(line, rules).attributes
  return JSON.stringify(format)
}

const numbersOf = (written: string | null) => {
  const numbers = (written ?? "")
    .trim()
    .split(/[\s,]+/)
    .map(Number)
  return numbers.length === 4 && numbers.every(Number.isFinite) ? numbers : undefined
}

/** Whether lines begin below one another where the text does, and end above the bottom of its area. */
const wrappingPositions = (text: Element, lines: readonly Element[], template: Element): boolean => {
  if (lines.length === 0) return true
  const fontSize = coordinate(text, "font-size", 16, 16)
  const [left, baseline] = [coordinate(text, "x", NaN, fontSize), coordinate(text, "y", NaN, fontSize)]
  const bottom = bottomOf(text, template)
  if (bottom === undefined || ![left, baseline, bottom].every(Number.isFinite)) return false
  let position = baseline
  return lines.every((line) => {
    const next = coordinate(line, "y", position, fontSize) + coordinate(line, "dy", 0, fontSize)
    const start = coordinate(line, "x", left, fontSize) + coordinate(line, "dx", 0, fontSize)
    const isBelow = next >= position && next <= bottom && start === left
    position = next
    return isBelow
  })
}

/** Nothing for a text that is turned or scaled: its places can't be compared. */
const bottomOf = (text: Element, template: Element): number | undefined => {
  const [, top = NaN, , height = NaN] = numbersOf(template.getAttribute("viewBox")) ?? []
  let bottom = top + height
  for (const each of withAncestors(text)) {
    if (each.hasAttribute("transform")) return undefined
    const [, y, , extent] = numbersOf(each.getAttribute("data-pptx-bounds")) ?? []
    if (y !== undefined && extent !== undefined) bottom = Math.min(bottom, y + extent)
  }
  return bottom
}

const coordinate = (element: Element, name: string, missing: number, fontSize: number): number => {
  const written = element.getAttribute(name)
  return written === null ? missing : (plainLength(written, { fontSize, whole: NaN }) ?? NaN)
}
