/** The page of a template as a good model makes it of a slide's picture: the same ground and forms, with room for words. */
import type { Element } from "@xmldom/xmldom"
import { parseSvg, svgText, withDescendants } from "../runtime/svg/SvgDocument.ts"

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

/** Below the title of slides that say nothing else. */
const POINTS = ["First point", "Second point", "Third point"]

export const pageFromStructure = (structure: string, canvas: Canvas, number: number): string => {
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
  const title = large.toSorted((one, other) => other.size - one.size)[0] ?? plainLine(canvas)
  const below = lines.find(
    ({ x, y, size }) => y > title.y && size >= height / 36 && size < title.size * 0.8 && Math.abs(x - title.x) < 60,
  )
  const size = Math.min(title.size * 0.6, height / 22)
  const points = below ?? { ...title, y: title.y + size * 2, size }
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" data-pptx-master="own" data-pptx-master-name="Own" data-pptx-layout="page-${number}" data-pptx-layout-name="Page ${number}">`,
    `<defs>${definitions.map(textOf).join("")}</defs>`,
    ...forms.map((form, index) => formText(form, `form-${index + 1}`, scale)),
    holder("title", title, ["Title"], canvas),
    // Some slides say a single thing.
    ...(lines.length === 1 ? [] : [holder("body", points, POINTS, canvas)]),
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

const holder = (kind: string, { x, y, size, look }: Line, words: readonly string[], { width }: Canvas): string => {
  const isCentred = look.includes('"middle"')
  const room = isCentred ? 2 * Math.min(x, width - x) - 40 : width - x - 40
  const bounds = [isCentred ? x - room / 2 : x, y - size, room, size * 1.4 * words.length].map(Math.round)
  const lines = words.map((word, index) => `<tspan x="${x}" y="${Math.round(y + index * size * 1.4)}">${word}</tspan>`)
  return `<g id="${kind}" data-pptx-placeholder="${kind}" data-pptx-bounds="${bounds.join(" ")}"><text id="${kind}-text" x="${x}" y="${y}" font-size="${size}" ${look} data-pptx-carrier="true">${lines.join("")}</text></g>`
}
