import { parseSvg, svgText, withDescendants } from "@vantelo/desktop/runtime/svg/SvgDocument"

/** How the checker names a part of the page, and the box that its content takes. */
const proposal = /^<[\w:]+ id="([^"]+)"> needs data-pptx-bounds inside the canvas: "([\d.]+(?: [\d.]+){3})"/

/** The page with every box that the checker can work out itself: to draw it again for them would cost as much as the page. */
export const withProposedBounds = (svg: string, complaints: readonly { readonly message: string }[]): string => {
  const found = complaints.flatMap(({ message }): readonly [string, string][] => {
    const [, id, bounds] = proposal.exec(message) ?? []
    return id && bounds ? [[id, bounds]] : []
  })
  if (found.length === 0) return svg
  const boxes = new Map(found)
  const document = parseSvg(svg)
  for (const element of withDescendants(document.documentElement!)) {
    const bounds = boxes.get(element.getAttribute("id") ?? "")
    if (bounds) element.setAttribute("data-pptx-bounds", bounds)
  }
  return svgText(document)
}
