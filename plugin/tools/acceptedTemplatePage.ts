import { canonicalizeSvg } from "@vantelo/desktop/runtime/svg/canonicalizeSvg"
import { svgText } from "@vantelo/desktop/runtime/svg/SvgDocument"
import { parseTemplatePage } from "@vantelo/desktop/templates/adaptation/templateCandidate"
import { assertSafeTemplateSvg } from "@vantelo/desktop/templates/pages/assertSafeTemplateSvg"
import { LARGEST_TEMPLATE_PAGE } from "@vantelo/desktop/templates/pages/templateLimits"
import {
  complaintsAbout,
  type GeneratedTemplatePage,
  templatePageName,
} from "@vantelo/desktop/templates/pages/validateGeneratedTemplatePage"
import { blockedWordsIn, type ContentPolicy, readContentPolicy } from "@vantelo/desktop/templates/source/contentPolicy"
import { readTemplateImport, templateSlides } from "@vantelo/desktop/templates/source/TemplateImport"
import { type TemplateCanvas, templateCanvasOf } from "@vantelo/desktop/templates/source/templateCanvas"

const MOST_WORDS = 10

/** What the deck from which a template is made asks of its pages. */
export interface PageRules {
  readonly policy: ContentPolicy
  /** Nothing for a deck whose pages no template can have. */
  readonly canvas: TemplateCanvas | undefined
  readonly pageCount: number
}

export const readPageRules = async (folder: string): Promise<PageRules> => {
  const { template } = await readTemplateImport(folder)
  const canvas = templateCanvasOf(template.slideSize)
  return { policy: await readContentPolicy(folder), canvas, pageCount: templateSlides(template).length }
}

/** The page as it is kept. All that is wrong with it is said at once: its author may not have many attempts. */
export const acceptedTemplatePage = (
  { pageNumber, role, svg: written }: GeneratedTemplatePage,
  { policy, canvas }: Pick<PageRules, "policy" | "canvas">,
): GeneratedTemplatePage => {
  const name = templatePageName({ pageNumber, role })
  const svg = canonical(written, role)
  const page = { pageNumber, role, svg }
  const size = Buffer.byteLength(svg)
  const tooLarge = `${name} has ${Math.ceil(size / 2 ** 10)} KiB, and may have ${LARGEST_TEMPLATE_PAGE / 2 ** 10}`
  // It has to be drawn anew. To look through all of it could take minutes.
  if (size > 10 * LARGEST_TEMPLATE_PAGE) throw new Error(tooLarge)
  const complaints = [
    ...unsafe(svg),
    ...complaintsAbout(page),
    ...(canvas && !fills(svg, canvas) ? [`${name} must have viewBox="${viewBoxOf(canvas)}"`] : []),
    ...(size > LARGEST_TEMPLATE_PAGE ? [tooLarge] : []),
    ...sourceWords(name, svg, policy),
  ]
  if (complaints.length > 0) throw new Error(complaints.join("; "))
  return page
}

/** As all pages are compared later on. */
const canonical = (written: string, role: string) => {
  try {
    const svg = canonicalizeSvg(written)
    const root = parseTemplatePage(svg)
    if (root.getAttribute("data-pptx-page-role")) return svg
    root.setAttribute("data-pptx-page-role", role)
    return svgText(root.ownerDocument!)
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message : String(cause)
    throw new Error(`The SVG can't be read: ${reason}`, { cause })
  }
}

const viewBoxOf = ({ width, height }: TemplateCanvas) => `0 0 ${width} ${height}`

const fills = (svg: string, canvas: TemplateCanvas) => {
  const written = parseTemplatePage(svg).getAttribute("viewBox") ?? ""
  return (
    written
      .trim()
      .split(/[\s,]+/)
      .map(Number)
      .join(" ") === viewBoxOf(canvas)
  )
}

const unsafe = (svg: string): readonly string[] => {
  try {
    assertSafeTemplateSvg(svg)
    return []
  } catch (failure) {
    return [(failure as Error).message]
  }
}

export const sourceWords = (place: string, text: string, policy: ContentPolicy): readonly string[] => {
  const words = blockedWordsIn(policy, text).slice(0, MOST_WORDS)
  return words.length > 0
    ? [`${place} holds words of the source deck: ${words.map((each) => `"${each}"`).join(", ")}`]
    : []
}
