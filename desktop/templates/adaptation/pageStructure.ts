import type { Element } from "@xmldom/xmldom"
import { childrenOf } from "../../runtime/svg/SvgDocument.ts"
import { FIXED } from "./templateCandidate.ts"

/** What of a template's page has to be the same on a page that follows it. */
export interface PageStructure {
  readonly tag: string
  readonly id: string | undefined
  readonly attributes: Readonly<Record<string, string>>
  /** Words that stay as they are. */
  readonly words: string
  readonly children: readonly PageStructure[]
}

export interface StructureRules {
  /** Texts may have other lines. */
  readonly reflow?: boolean
  /** Colours and fonts come from a brand or a style. */
  readonly restyled?: boolean
}

const ignored = new Set([
  ...["data-vantelo-template-source", "data-pptx-page-role", "data-pptx-bounds", "data-paragraph-line-break"],
  // They name the template and its page, and nothing that people see.
  ...["data-pptx-master", "data-pptx-master-name", "data-pptx-layout", "data-pptx-layout-name"],
  // These are written when a page is saved.
  ...["data-vantelo-width", "data-vantelo-height"],
])
const style = new Set([
  ...["fill", "stroke", "color", "stop-color", "flood-color"],
  ...["font-family", "font-weight", "font-style", "letter-spacing"],
])
const silent = new Set(["title", "desc", "metadata"])

/** A chart, a table or a picture, in whose place a page shows its own. */
export const isReplaceable = (element: Element): boolean =>
  element.hasAttribute("data-pptx-replace-with") ||
  ["picture", "media"].includes(element.getAttribute("data-pptx-placeholder")?.toLowerCase() ?? "")

const isFixed = (element: Element): boolean => element.getAttribute(FIXED) === "true"

export const structureOf = (element: Element, rules: StructureRules = {}, isText = false): PageStructure => {
  const inText = isText || element.localName === "text"
  const children = isReplaceable(element) ? [] : childrenOf(element)
  return {
    tag: element.tagName,
    id: element.getAttribute("id") ?? undefined,
    attributes: attributesOf(element, rules),
    words: element.localName === "style" || (inText && isFixed(element)) ? (element.textContent ?? "").trim() : "",
    children: children
      .filter((child) => !silent.has(child.localName ?? "") && !(rules.reflow && isLine(child, inText)))
      .map((child) => structureOf(child, rules, inText)),
  }
}

const isLine = (element: Element, inText: boolean) => inText && element.localName === "tspan" && !isFixed(element)

const attributesOf = (element: Element, { restyled }: StructureRules) => {
  const found = Array.from(element.attributes)
    .filter(({ name }) => !ignored.has(name) && !name.startsWith("xmlns") && !(restyled && style.has(name)))
    // The lines of a text get their ids when the page is saved.
    .filter(({ name }) => name !== "id" || element.localName !== "tspan")
    .filter(({ name }) => !isReplaceable(element) || !name.startsWith("data-pptx-json"))
    .map(({ name, localName, value }) => [name, localName === "href" ? value.split(/[/\\]/).at(-1)! : value] as const)
  return Object.fromEntries(found.toSorted(([one], [other]) => (one < other ? -1 : 1)))
}

/** Where a page first leaves its template, in words for its author. */
export const differenceOf = (template: PageStructure, page: PageStructure): string | undefined => {
  const place = template.id ? `#${template.id}` : `<${template.tag}>`
  if (template.tag !== page.tag) return `${place} 应为 <${template.tag}>，当前为 <${page.tag}>`
  for (const name of Object.keys({ ...template.attributes, ...page.attributes })) {
    const wanted = template.attributes[name]
    if (wanted === page.attributes[name]) continue
    return wanted === undefined ? `${place} 多出属性 ${name}` : `${place} 的 ${name} 应为 "${wanted}"`
  }
  if (template.words !== page.words) return `${place} 的文字应为“${template.words}”`
  for (const [index, child] of template.children.entries()) {
    const other = page.children[index]
    const difference = other
      ? differenceOf(child, other)
      : `${place} 缺少 ${child.id ? `#${child.id}` : `<${child.tag}>`}`
    if (difference !== undefined) return difference
  }
  const surplus = page.children[template.children.length]
  return surplus && `${place} 多出 ${surplus.id ? `#${surplus.id}` : `<${surplus.tag}>`}`
}
