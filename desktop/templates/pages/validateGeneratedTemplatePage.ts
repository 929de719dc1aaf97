import { attributeOf } from "./assertSafeTemplateSvg.ts"

/** A page of a template, as its author saves it. */
export interface GeneratedTemplatePage {
  readonly pageNumber: number
  readonly role: string
  readonly svg: string
}

/** Page 3 with the role "data-chart" is "03_data_chart.svg". */
export const templatePageName = ({ pageNumber, role }: Omit<GeneratedTemplatePage, "svg">): string =>
  `${String(pageNumber).padStart(2, "0")}_${role.replaceAll(/-+/g, "_")}.svg`

const visual = new Set("circle ellipse g image line path polygon polyline rect text".split(" "))
const native = ["chart", "table"]
const free = ["media", "object", "picture"]
const declared = ["data-pptx-master", "data-pptx-master-name", "data-pptx-layout", "data-pptx-layout-name"]

interface MarkupElement {
  readonly tag: string
  readonly attributes: string
}

/** Everything that keeps a page from being the layout of others, so that its author can mend it in one go. */
export const complaintsAbout = (page: GeneratedTemplatePage): readonly string[] => {
  const name = templatePageName(page)
  const [, root, content] =
    /^\s*(?:<\?xml[^]*?\?>\s*)?<svg(\s[^>]*)>([^]*)<\/svg\s*>/i.exec(page.svg) ?? ([] as readonly string[])
  if (root === undefined || content === undefined) return [`${name} must contain a complete SVG root`]
  const missing = declared.filter((attribute) => !attributeOf(root, attribute))
  const nameless = directElements(content).filter(
    ({ tag, attributes }) => visual.has(tag) && !attributeOf(attributes, "id"),
  )
  return [
    ...missing.map((attribute) => `${name} SVG root must declare ${attribute}`),
    ...nameless.map(({ tag }) => `${name} direct ${tag} Master/Layout element requires a stable id`),
    ...placeholderComplaints(page.svg).map((complaint) => `${name} ${complaint}`),
  ]
}

export const validateGeneratedTemplatePage = (page: GeneratedTemplatePage): void => {
  const [complaint] = complaintsAbout(page)
  if (complaint !== undefined) throw new Error(complaint)
}

const placeholderComplaints = (svg: string): readonly string[] => {
  const groups = [...svg.matchAll(/<g(\s[^>]*)>/gi)]
    .filter(([, attributes = ""]) => attributeOf(attributes, "data-pptx-placeholder"))
    .map((start) => {
      const from = start.index + start[0].length
      return { attributes: start[1] ?? "", content: contentOfGroup(svg.slice(from)) }
    })
  const marked = [...svg.matchAll(/\sdata-pptx-placeholder\s*=/gi)].length
  const isNested = groups.some(({ content }) => /\sdata-pptx-placeholder\s*=/i.test(content))
  if (marked !== groups.length || isNested) return ["contains an unsupported nested placeholder group"]
  const isReplaceable = /\{\{[^{}]*\}\}/.test(svg) || />[^<]*placeholder[^<]*</i.test(svg)
  if (groups.length === 0 && isReplaceable) return ["replaceable content requires a bounded placeholder group"]
  return groups.flatMap(({ attributes, content }) => groupComplaints(attributes, content))
}

/** Up to the group's own end: a chart or a picture with a frame is a group itself. */
const contentOfGroup = (following: string): string => {
  let depth = 1
  for (const tag of following.matchAll(/<(\/?)g(?:\s[^>]*?)?(\/?)>/gi)) {
    if (tag[2]) continue
    depth += tag[1] ? -1 : 1
    if (depth === 0) return following.slice(0, tag.index)
  }
  return following
}

const groupComplaints = (attributes: string, content: string): readonly string[] => {
  const type = attributeOf(attributes, "data-pptx-placeholder") ?? ""
  const kind = type.trim().toLowerCase()
  const carriers = directElements(content).filter(
    ({ tag, attributes: own }) => visual.has(tag) && attributeOf(own, "data-pptx-carrier")?.toLowerCase() === "true",
  )
  const [carrier] = carriers
  return [
    ...(attributeOf(attributes, "id") ? [] : ["every placeholder group requires a stable id"]),
    ...(attributeOf(attributes, "data-pptx-bounds") ? [] : ["placeholder group requires data-pptx-bounds"]),
    ...(!carrier || carriers.length > 1
      ? ['placeholder group requires exactly one visual direct child marked data-pptx-carrier="true"']
      : carrierComplaints(type, kind, carrier)),
  ]
}

const carrierComplaints = (type: string, kind: string, { tag, attributes }: MarkupElement): readonly string[] => {
  if (native.includes(kind)) {
    const isNative = tag === "g" && attributeOf(attributes, "data-pptx-replace-with")?.toLowerCase() === kind
    return isNative ? [] : [`${type} placeholder must use one direct data-pptx-replace-with="${kind}" carrier`]
  }
  return free.includes(kind) || tag === "text" ? [] : [`${type} placeholder must use one direct text carrier`]
}

/** The elements that lie in no other one. */
const directElements = (markup: string): readonly MarkupElement[] => {
  const found: MarkupElement[] = []
  let depth = 0
  const tags = markup.replaceAll(/<!--[^]*?-->/g, "").matchAll(/<(\/?)([a-z][\w:-]*)((?:"[^"]*"|'[^']*'|[^>"'])*)>/gi)
  for (const [, end, tag = "", attributes = ""] of tags) {
    if (end) depth = Math.max(0, depth - 1)
    else {
      if (depth === 0) found.push({ tag: tag.toLowerCase(), attributes })
      if (!attributes.trimEnd().endsWith("/")) depth++
    }
  }
  return found
}
