import { childrenOf, parseSvg, svgText, withDescendants } from "../../runtime/svg/SvgDocument.ts"

/** Longer outlines tell an author no more than where they lie. */
const LONGEST_OUTLINE = 400

/**
 * A picture that fits into its part of a prompt. Long outlines become boxes first, and then what was drawn last goes.
 */
export const shortened = (svg: string, longest: number): string => {
  if (svg.length <= longest) return svg
  const boxed = svg.replaceAll(/<path d="([^"]*)"/g, (all, outline: string) =>
    outline.length > LONGEST_OUTLINE ? `<path d="${boxOf(outline)}"` : all,
  )
  if (boxed.length <= longest) return boxed
  const document = parseSvg(boxed)
  const leaves = [...withDescendants(document.documentElement!)].filter((each) => childrenOf(each).length === 0)
  let text = boxed
  while (text.length > longest && leaves.length > 1) {
    for (const leaf of leaves.splice(Math.floor(leaves.length / 2))) leaf.parentNode?.removeChild(leaf)
    text = svgText(document)
  }
  return text
}

/** The import writes places in pairs, and no relative ones. */
const boxOf = (outline: string) => {
  const numbers = Array.from(outline.matchAll(/-?\d+(?:\.\d+)?(?:e-?\d+)?/g), ([number]) => Number(number))
  const [left, right] = extent(numbers.filter((_, index) => index % 2 === 0))
  const [top, bottom] = extent(numbers.filter((_, index) => index % 2 === 1))
  return `M${left} ${top}H${right}V${bottom}H${left}Z`
}

const extent = (numbers: readonly number[]) => [
  numbers.reduce((one, other) => Math.min(one, other)),
  numbers.reduce((one, other) => Math.max(one, other)),
]
