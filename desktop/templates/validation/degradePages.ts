import { readFile, writeFile } from "node:fs/promises"
import { join } from "node:path"
import type { Element } from "@xmldom/xmldom"
import { childrenOf, parseSvg, svgText, withAncestors, withDescendants } from "../../runtime/svg/SvgDocument.ts"
import { templatePageNames } from "../catalog/TemplateDesign.ts"
import { type Degradable, degradableOf } from "./degradationKind.ts"
import { settleGroup } from "./simpleGroups.ts"
import type { Finding } from "./validationFindings.ts"

/** What has become a plain drawing, in the order in which people hear of it. */
const nouns = {
  picture: "unsupported picture replacement slot",
  placeholder: "unsupported content placeholder",
  chart: "incomplete native chart replacement",
  table: "incomplete native table replacement",
  bounds: "simple decoration group",
} as const

type Counts = Record<keyof typeof nouns, number>

/**
 * Mends the pages of a workspace as far as what is wrong concerns only how they can be replaced, and answers what it has
 * done. Nothing where another fault is among the errors, or no page could be mended.
 */
export const degradePages = async (
  workspace: string,
  findings: readonly Finding[],
): Promise<readonly Finding[] | undefined> => {
  const errors = findings.filter(({ severity }) => severity === "error")
  const faults = errors.map(({ message }) => degradableOf(message)).filter((fault) => fault !== undefined)
  if (errors.length === 0 || faults.length < errors.length) return undefined
  const counts: Counts = { picture: 0, placeholder: 0, chart: 0, table: 0, bounds: 0 }
  for (const name of await templatePageNames(workspace)) {
    const path = join(workspace, "templates", name)
    const document = parseSvg(await readFile(path, "utf8"))
    degradePage(
      document.documentElement!,
      faults.filter(({ file }) => file === undefined || file === name),
      counts,
    )
    await writeFile(path, svgText(document))
  }
  const warnings = warningsOf(counts)
  return warnings.length > 0 ? warnings : undefined
}

const degradePage = (root: Element, faults: readonly Degradable[], counts: Counts) => {
  const elements = () => [...withDescendants(root)]
  for (const { kind, id } of faults) {
    const slot = id === undefined ? undefined : elements().find((each) => each.getAttribute("id") === id)
    if (slot && downgradeSlot(slot)) counts[kind === "picture-placeholder" ? "picture" : "placeholder"]++
  }
  if (faults.some(({ kind }) => kind === "native-object-marker")) {
    for (const marker of elements()) {
      const kind = marker.getAttribute(MARK)?.trim().toLowerCase()
      if ((kind !== "chart" && kind !== "table") || hasNativePayload(marker)) continue
      const slot = closestPlaceholder(marker)
      if (slot) downgradeSlot(slot)
      else removeAttributes(marker, nativeAttributes)
      counts[kind]++
    }
  }
  if (faults.some(({ kind }) => kind === "root-group-bounds")) {
    const groups = childrenOf(root).filter((each) => each.localName === "g" && childrenOf(each).length > 0)
    counts.bounds += groups.filter((group) => !group.getAttribute("data-pptx-bounds") && settleGroup(group)).length
  }
}

const MARK = "data-pptx-replace-with"
const nativeAttributes = [MARK, "data-pptx-json", "data-pptx-data"]

const removeAttributes = (element: Element, names: readonly string[]) => {
  for (const name of names) element.removeAttribute(name)
}

/** What it holds stays in its place, as a drawing. */
const downgradeSlot = (slot: Element): boolean => {
  if (!slot.hasAttribute("data-pptx-placeholder")) return false
  removeAttributes(slot, ["data-pptx-placeholder", "data-pptx-binding", "data-pptx-idx"])
  for (const element of withDescendants(slot)) removeAttributes(element, ["data-pptx-carrier", ...nativeAttributes])
  return true
}

const hasNativePayload = (element: Element): boolean => {
  const within = childrenOf(element).filter(
    (child) => child.localName === "metadata" && child.getAttribute("type") === "application/json",
  )
  const payloads = [
    element.getAttribute("data-pptx-json"),
    element.getAttribute("data-pptx-data"),
    ...within.map(({ textContent }) => textContent),
  ]
  return payloads.some((payload) => payload?.trim())
}

const closestPlaceholder = (element: Element): Element | undefined =>
  [...withAncestors(element)].find((each) => each.hasAttribute("data-pptx-placeholder"))

const warningsOf = (counts: Counts): readonly Finding[] =>
  (Object.keys(nouns) as (keyof Counts)[]).flatMap((what) => {
    const count = counts[what]
    if (count === 0) return []
    const ending = what === "bounds" ? "normalized for layout reuse" : "preserved as fixed visual content"
    const message = `${count} ${nouns[what]}${count === 1 ? " was" : "s were"} ${ending}`
    return [{ severity: "warning", message }] as const
  })
