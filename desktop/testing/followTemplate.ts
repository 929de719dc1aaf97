/** How a good model follows the template that its prompt shows: it takes the page that fits, and puts its words into it. */
import type { Element } from "@xmldom/xmldom"
import { childrenOf, parseSvg, svgText, withDescendants } from "../runtime/svg/SvgDocument.ts"
import type { Page } from "./presentationPages.ts"

const context = /模板上下文如下：\n([^]*?)\n模板上下文结束。/

/** The page in the look of the template, if the prompt has one. `drawn` is how it would be without. */
export const followTemplate = (prompt: string, page: Page, drawn: string): string => {
  const template = context.exec(prompt)?.[1]
  if (template === undefined) return drawn
  const pages = Array.from(template.matchAll(/--- (\S+\.svg) ---\n(<svg[^]*?<\/svg>)(?=\n\n--- |$)/g))
  const fits = (role: string) => pages.find(([, , svg = ""]) => svg.includes(`data-pptx-page-role="${role}"`))
  const [, source = "", svg] = fits(page.pageType) ?? fits("content") ?? pages[0] ?? []
  return svg === undefined ? inColorsOf(template, drawn) : filled(svg, source, page)
}

const filled = (svg: string, source: string, { title, purpose, pageType }: Page): string => {
  const document = parseSvg(svg)
  const root = document.documentElement!
  root.setAttribute("data-vantelo-template-source", source)
  root.setAttribute("data-pptx-page-role", pageType)
  const words = { title: [title], ctrTitle: [title], subtitle: purpose.split("\n"), body: purpose.split("\n") }
  for (const group of withDescendants(root)) {
    const lines = words[group.getAttribute("data-pptx-placeholder") as keyof typeof words]
    const text = lines && [...withDescendants(group)].find(({ localName }) => localName === "text")
    if (text) write(text, lines)
  }
  return svgText(document)
}

/** Into the lines that the text has. What is too long is cut, for nobody asks a template's page for more room. */
const write = (text: Element, lines: readonly string[]) => {
  // A line may have parts that look different.
  const places = [...withDescendants(text)].filter((each) => childrenOf(each).length === 0)
  for (const [index, place] of places.entries()) {
    const longest = Math.max(40, (place.textContent ?? "").length)
    place.textContent = (lines[index] ?? "").slice(0, longest) || " "
  }
}

/** A brand or a style has no pages: only its colours and its font are taken over. */
const inColorsOf = (template: string, drawn: string): string => {
  const colors = Array.from(template.matchAll(/#[\dA-F]{6}\b/gi), ([color]) => color)
  const channels = (color: string) => [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16))
  const most = (measure: (channels: readonly number[]) => number) =>
    colors.toSorted((one, other) => measure(channels(other)) - measure(channels(one)))[0] ?? "#000000"
  const accent = most((parts) => Math.max(...parts) - Math.min(...parts))
  const ink = most((parts) => -Math.max(...parts))
  const font = /font-family="([^"]+)"/.exec(template)?.[1] ?? "Arial"
  return drawn
    .replaceAll("#E0592A", accent)
    .replaceAll("#12263A", ink)
    .replaceAll(/font-family="[^"]*"/g, `font-family="${font}"`)
}
