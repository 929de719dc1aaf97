/** How a good model follows the template that its prompt shows: it takes the page that fits, and puts its words into it. */
import type { Element } from "@xmldom/xmldom"
import { childrenOf, parseSvg, svgText, withDescendants } from "../runtime/svg/SvgDocument.ts"
import { FIXED } from "../templates/adaptation/templateCandidate.ts"
import { figuresOf } from "./briefPages.ts"
import { accent, type Box, calm, drawChart, ink, type Page, soft, wrap } from "./presentationPages.ts"
import { channelsOf, vividness } from "./svgParts.ts"

const REPLACED = "data-pptx-replace-with"
const context = /模板上下文如下：\n([^]*?)\n模板上下文结束。/

/** The page in the look of the template, if the prompt has one. `drawn` is how it would be without. */
export const followTemplate = (prompt: string, page: Page, drawn: string): string => {
  const template = context.exec(prompt)?.[1]
  if (template === undefined) return drawn
  const pages = Array.from(template.matchAll(/--- (\S+\.svg) ---\n(<svg[^]*?<\/svg>)(?=\n\n--- |$)/g))
  const withRole = (...roles: readonly string[]) =>
    pages.filter(([, , svg = ""]) => roles.some((role) => svg.includes(`data-pptx-page-role="${role}"`)))
  const wants = figuresOf(page.purpose).length > 1 ? "chart" : "body"
  const own = wants === "chart" ? withRole(page.pageType, "data") : withRole(page.pageType)
  const [fitting = pages] = [own, withRole("content")].filter(({ length }) => length > 0)
  const [fullest] = fitting.toSorted(([, , one = ""], [, , other = ""]) => emptyOn(one, wants) - emptyOn(other, wants))
  const [, source = "", svg] = fullest ?? []
  return svg === undefined ? inColorsOf(template, drawn) : filled(svg, source, page)
}

/** How much of a page has no words from this deck: its labels, and less than that with each place for what is told. */
const emptyOn = (svg: string, wants: "chart" | "body"): number => {
  const groups = childrenOf(parseSvg(svg).documentElement!)
  const places = groups.map((each) => each.getAttribute("data-pptx-placeholder") ?? each.getAttribute(REPLACED))
  const labels = groups.filter((_, index) => places[index] === null).flatMap(textsIn)
  return labels.length - 4 * places.filter((place) => place === wants).length
}

const textsIn = (group: Element) =>
  [...withDescendants(group)].filter((each) => each.localName === "text" && each.getAttribute(FIXED) !== "true")

const filled = (svg: string, source: string, { title, purpose, pageNumber, pageType }: Page): string => {
  const document = parseSvg(svg)
  const root = document.documentElement!
  root.setAttribute("data-vantelo-template-source", source)
  root.setAttribute("data-pptx-page-role", pageType)
  const figures = figuresOf(purpose)
  const points = figures.length > 1 ? [] : purpose.split("\n")
  const words: Readonly<Record<string, () => string | undefined>> = {
    title: () => title,
    ctrTitle: () => title,
    subtitle: () => points.splice(0).join(" · "),
    body: () => points.shift(),
    "slide-number": () => String(pageNumber),
  }
  const boxes = childrenOf(root).filter(isPlaceholder).map(boxOf)
  for (const group of childrenOf(root)) {
    const box = boxOf(group)
    if (group.getAttribute(REPLACED) === "chart" && figures.length > 1) {
      replaceChart(group, figures, title, box)
      continue
    }
    // Nothing of what the template tells as an example is true of this deck.
    const text = words[group.getAttribute("data-pptx-placeholder") ?? ""]?.() ?? ""
    for (const [index, place] of textsIn(group).entries()) write(place, index === 0 ? text : "", widthFor(box, boxes))
  }
  return svgText(document)
}

const isPlaceholder = (group: Element) => group.hasAttribute("data-pptx-placeholder")

const boxOf = (group: Element) =>
  (group.getAttribute("data-pptx-bounds") ?? "").split(" ").map(Number) as unknown as Box

/** A place is as narrow as its example. Its words may go on as far as the next one, or as the page's widest. */
const widthFor = ([left, top, width, height]: Box, boxes: readonly Box[]): number => {
  const beside = boxes.filter(([x, y, , room]) => x > left && y < top + height && top < y + room)
  const ends = beside.length > 0 ? beside.map(([x]) => x - 24) : [Math.max(...boxes.map(([x, , room]) => x + room))]
  return Math.max(width, Math.min(...ends) - left)
}

const replaceChart = (group: Element, figures: ReturnType<typeof figuresOf>, title: string, box: Box) => {
  const fills = [...withDescendants(group)].filter(({ localName }) => localName === "rect")
  const colours = [fills[0], fills.at(-1)].map((rect) => rect?.getAttribute("fill") ?? ink)
  const text = group.getAttribute("fill") ?? ink
  const drawn = drawChart(figures, title, box)
    .replaceAll(calm, colours[0]!)
    .replaceAll(accent, colours[1]!)
    .replaceAll(new RegExp(`${ink}|${soft}`, "g"), text)
  const chart = parseSvg(`<svg xmlns="http://www.w3.org/2000/svg">${drawn}</svg>`).documentElement!
  group.textContent = ""
  for (const part of childrenOf(chart)) group.appendChild(group.ownerDocument!.importNode(part, true))
}

/** Into the lines that the text has. What doesn't fit is told in fewer words, for a template's page gives no more room. */
const write = (text: Element, words: string, width: number) => {
  // A line may have parts that look different.
  const places = [...withDescendants(text)].filter((each) => childrenOf(each).length === 0)
  const size = Number(text.getAttribute("font-size")) || 20
  const linesOf = (wish: string) => wrap(wish, width / size, places.length)
  const [clause = ""] = words.split(/[,;:，；：。]|\s[–—·-]\s/)
  const shorter = [words, ...(clause.length > 15 ? [clause] : [])].map(linesOf)
  const lines = shorter.find((wish) => !wish.at(-1)!.endsWith("…")) ?? shorter[0]!
  for (const [index, place] of places.entries()) place.textContent = lines[index]?.trim() || " "
}

/** A brand or a style has no pages: only its colours and its font are taken over. */
const inColorsOf = (template: string, drawn: string): string => {
  const colors = Array.from(template.matchAll(/#[\dA-F]{6}\b/gi), ([color]) => color)
  const most = (measure: (color: string) => number) =>
    colors.toSorted((one, other) => measure(other) - measure(one))[0] ?? "#000000"
  const font = /font-family="([^"]+)"/.exec(template)?.[1] ?? "Arial"
  return drawn
    .replaceAll(accent, most(vividness))
    .replaceAll(
      ink,
      most((color) => -Math.max(...channelsOf(color))),
    )
    .replaceAll(/font-family="[^"]*"/g, `font-family="${font}"`)
}
