import type { Document, Element } from "@xmldom/xmldom"
import { withDescendants } from "../../runtime/svg/SvgDocument.ts"

const hasSize = (element: Element) =>
  ["width", "height"].every(
    (name) => Number.isFinite(Number(element.getAttribute(name))) && Number(element.getAttribute(name)) > 0,
  )

const canAssignEditorId = (element: Element): boolean => {
  const kind = element.localName ?? ""
  return kind === "text" || kind === "tspan" || ((kind === "rect" || kind === "image") && hasSize(element))
}

const explicitIds = (elements: readonly Element[]): Set<string> => {
  const ids = new Set<string>()
  for (const id of elements.map((element) => element.getAttribute("id"))) {
    if (id && ids.has(id)) throw new Error(`SVG contains duplicate element ID ${id}`)
    if (id) ids.add(id)
  }
  return ids
}

/** Everything on the page that commands can name, in document order. What has no id of its own gets one from its place. */
export const addressableElements = ({ documentElement: root }: Document): ReadonlyMap<string, Element> => {
  const elements = Array.from(withDescendants(root!)).slice(1)
  const taken = explicitIds(elements)
  const found = new Map<string, Element>()
  let number = 0
  for (const element of elements) {
    const own = element.getAttribute("id")
    if (own) found.set(own, element)
    else if (canAssignEditorId(element)) {
      do number++
      while (taken.has(`vantelo-auto-${element.localName}-${number}`))
      const id = `vantelo-auto-${element.localName}-${number}`
      taken.add(id)
      found.set(id, element)
    }
  }
  return found
}
