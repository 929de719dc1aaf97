import { parseSvg, withDescendants } from "../../runtime/svg/SvgDocument.ts"

/** A page of a template that others can be built on. */
export interface TemplatePage {
  /** Below the project's folder `templates`, with "/" between the parts. */
  readonly relative: string
  readonly content: string
}

export interface TemplateCandidate extends TemplatePage {
  readonly role: TemplatePageRole | undefined
  /** How many texts it has room for. */
  readonly slots: number
}

const pageRoles = [
  ...(["cover", "toc", "section", "content", "data", "comparison"] as const),
  ...(["process", "timeline", "case", "summary", "ending"] as const),
] as const

export type TemplatePageRole = (typeof pageRoles)[number]

/** Marks words that belong to the template, such as a company's name. All others are examples. */
export const FIXED = "data-pptx-fixed"

/** As the page says, or else its name. */
export const templateCandidateRole = ({ relative, content }: TemplatePage): TemplatePageRole | undefined => {
  const root = parseTemplatePage(content)
  const declared = root.getAttribute("data-pptx-page-role") || root.getAttribute("data-pptx-layout") || ""
  const role = pageRoles.find((each) => each === declared.trim().toLowerCase())
  if (role) return role
  const words = relative.toLowerCase().split(/[^a-z]+/)
  return words.includes("chapter") ? "section" : pageRoles.find((each) => words.includes(each))
}

/** Its areas for content, or where none is marked its texts that can be replaced. */
export const templateTextSlots = (svg: string): number => {
  const elements = [...withDescendants(parseTemplatePage(svg))].slice(1)
  const areas = elements.filter((each) => ["body", "object"].includes(each.getAttribute("data-pptx-placeholder") ?? ""))
  const texts = elements.filter((each) => each.localName === "text" && each.getAttribute(FIXED) !== "true")
  return areas.length || texts.length
}

export const candidateOf = (page: TemplatePage): TemplateCandidate => ({
  ...page,
  role: templateCandidateRole(page),
  slots: templateTextSlots(page.content),
})

export const parseTemplatePage = (svg: string) => {
  try {
    return parseSvg(svg).documentElement!
  } catch (cause) {
    throw new Error("Template adaptation requires valid SVG without a doctype", { cause })
  }
}
