/** The page of a template as a good model makes it of a slide's picture: the same ground and forms, with room for words. */
import type { Element } from "@xmldom/xmldom"
import { parseSvg, svgText, withDescendants } from "../runtime/svg/SvgDocument.ts"
import { accent, calm, drawChart, ink, soft } from "./presentationPages.ts"
import { vividness } from "./svgParts.ts"

interface Canvas {
  readonly width: number
  readonly height: number
}

interface Line {
  readonly x: number
  readonly y: number
  readonly size: number
  /** How it is written, as attributes. */
  readonly look: string
}

/** What new decks find room for, below the title. */
export type Content = "subtitle" | "points" | "chart"

const POINTS = ["First point", "Second point", "Third point"]
const FIGURES = [3, 4, 6, 8].map((value, index) => ({ name: `Q${index + 1}`, value }))

export const pageFromStructure = (structure: string, canvas: Canvas, number: number, content: Content): string => {
  const root = parseSvg(structure).documentElement!
  const { width, height } = canvas
  const scale = Number(/scale\(([\d.]+)\)/.exec(structure)?.[1] ?? 1)
  const elements = [...withDescendants(root)]
  const forms = elements
    // Pictures that the template may not have are there without their file.
    .filter((each) => ["rect", "path"].includes(each.localName!) || each.hasAttribute("href"))
    .filter((form) => belongsToLook(form, { width: width / scale, height: height / scale }))
  const definitions = elements.filter(({ localName }) => localName!.endsWith("Gradient"))
  const lines = elements
    .filter((each) => each.localName === "text" && !each.hasAttribute("transform"))
    .map((text) => lineOf(text, scale))
  const large = lines.filter(({ y, size }) => size >= height / 28 && size <= height / 7 && y < height * 0.7)
  const largest = large.toSorted((one, other) => other.size - one.size)[0] ?? plainLine(canvas)
  // The titles of other decks are longer than the one that was as large.
  const title = { ...largest, size: Math.min(largest.size, Math.round(height / 11)) }
  const size = Math.round(Math.min(title.size * 0.7, height / 22))
  const below: Record<Content, () => readonly string[]> = {
    subtitle: () => [
      holder("subtitle", { ...title, y: title.y + title.size * 1.4 + size * 1.6, size }, "Subtitle", canvas),
    ],
    points: () =>
      POINTS.map((point, index) => {
        const y = title.y + size * 3 * (index + 1)
        return holder("body", { ...title, y, size }, point, canvas, `point-${index + 1}`)
      }),
    chart: () => [chart(title, forms, canvas)],
  }
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" data-pptx-master="own" data-pptx-master-name="Own" data-pptx-layout="page-${number}" data-pptx-layout-name="Page ${number}">`,
    `<defs>${definitions.map(textOf).join("")}</defs>`,
    ...forms.map((form, index) => formText(form, `form-${index + 1}`, scale)),
    holder("title", title, "Title", canvas),
    // Some slides say a single thing.
    ...(lines.length === 1 ? [] : below[content]()),
    "</svg>",
  ].join("\n")
}

/** What lies on the slide itself is what it tells, except for grounds and bands, which reach its edge. */
const belongsToLook = (form: Element, { width, height }: Canvas): boolean => {
  let layer = form
  while (!layer.hasAttribute("data-template-source-layer") && layer.localName !== "svg") {
    layer = layer.parentNode as Element
  }
  if (layer.getAttribute("data-template-source-layer") !== "slide") return true
  const [xs, ys] = pointsOf(form)
  return Math.min(...xs, ...ys) <= 1 || Math.max(...xs) >= width - 1 || Math.max(...ys) >= height - 1
}

const pointsOf = (form: Element): readonly [readonly number[], readonly number[]] => {
  const [x, y] = [number(form, "x"), number(form, "y")]
  if (form.localName !== "path")
    return [
      [x, x + number(form, "width")],
      [y, y + number(form, "height")],
    ]
  const numbers = Array.from((form.getAttribute("d") ?? "").matchAll(/-?[\d.]+/g), Number)
  return [numbers.filter((_, index) => index % 2 === 0), numbers.filter((_, index) => index % 2 === 1)]
}

const number = (element: Element, name: string) => Number.parseFloat(element.getAttribute(name) ?? "0") || 0

const lineOf = (text: Element, scale: number): Line => {
  const kept = ["font-family", "font-weight", "font-style", "text-anchor", "fill"]
  return {
    x: number(text, "x") * scale,
    y: number(text, "y") * scale,
    size: number(text, "font-size") * scale,
    look: kept.flatMap((name) => (text.getAttribute(name) ? [`${name}="${text.getAttribute(name)}"`] : [])).join(" "),
  }
}

const plainLine = ({ width, height }: Canvas): Line => ({
  x: width / 16,
  y: height / 6,
  size: height / 18,
  look: `font-family="Arial" fill="#333333"`,
})

const textOf = (element: Element) => svgText({ documentElement: element } as never)

const formText = (form: Element, id: string, scale: number): string => {
  form.setAttribute("id", id)
  if (scale !== 1) form.setAttribute("transform", `scale(${scale})`)
  // A picture lies in a window of its own, which knows its place.
  const window = form.parentNode as Element
  if (form.localName === "image" && window.localName === "svg") {
    for (const name of ["x", "y", "width", "height"]) form.setAttribute(name, window.getAttribute(name) ?? "0")
  }
  return textOf(form)
}

/** Words that go on to the next line, if there are more of them than in the example. */
const holder = (kind: string, { x, y, size, look }: Line, words: string, { width }: Canvas, id = kind): string => {
  const isCentred = look.includes('"middle"')
  const room = isCentred ? 2 * Math.min(x, width - x) - 40 : width - x - 40
  const bounds = [isCentred ? x - room / 2 : x, y - size, room, size * 1.4].map(Math.round)
  return `<g id="${id}" data-pptx-placeholder="${kind}" data-pptx-bounds="${bounds.join(" ")}"><text id="${id}-text" x="${x}" y="${y}" font-size="${size}" ${look} data-pptx-carrier="true">${words}</text></g>`
}

/** In the colours of the title and of the liveliest form. */
const chart = ({ y, size, look }: Line, forms: readonly Element[], { width, height }: Canvas): string => {
  const words = /fill="(#[\dA-F]{6})"/i.exec(look)?.[1] ?? ink
  const top = Math.round(y + size)
  const box = [width / 16, top, width * 0.875, height * 0.92 - top].map(Math.round) as [number, number, number, number]
  const drawn = drawChart(FIGURES, "Example", box)
    .replaceAll(accent, liveliest(forms) ?? words)
    .replaceAll(new RegExp([ink, soft, calm].join("|"), "g"), words)
  return `<g id="chart" data-pptx-bounds="${box.join(" ")}" data-pptx-replace-with="chart" fill="${words}">${drawn}</g>`
}

const liveliest = (forms: readonly Element[]): string | undefined => {
  const colours = forms.map((form) => form.getAttribute("fill") ?? "").filter((fill) => /^#[\dA-F]{6}$/i.test(fill))
  return colours.toSorted((one, other) => vividness(other) - vividness(one))[0]
}
