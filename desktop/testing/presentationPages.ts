/** Plain slides as a good model would draw them: every group has its bounds, every paragraph one text. */
export interface Page {
  readonly pageNumber: number
  readonly totalPages: number
  readonly pageType: string
  readonly title: string
  readonly purpose: string
  /** As the prompt asks for it. */
  readonly viewBox: string
}

const ink = "#1F2A37"
const accent = "#2563EB"

const escaped = (text: string) =>
  text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`).replace(/\p{Cc}+/gu, " ")

const widthOf = (character: string) => (character > "\u2E80" ? 1 : 0.6)

/** Lines of at most `width`, in heights of the font. The last one ends with dots if there is more. */
const wrap = (text: string, width: number, count: number): ReadonlyArray<string> => {
  const lines = [""]
  let free = width
  for (const character of text) {
    free -= widthOf(character)
    if (free < 1 && lines.length === count) return lines.with(-1, `${lines.at(-1)}…`)
    if (free < 1) {
      lines.push("")
      free = width - widthOf(character)
    }
    lines[lines.length - 1] += character
  }
  return lines
}

interface Words {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly size: number
  readonly lines?: number
  readonly fill?: string
}

const paragraph = (text: string, { x, y, width, size, lines = 1, fill = ink }: Words) => {
  const wrapped = wrap(text, width / size, lines)
  const spans = wrapped.map((line, index) => `<tspan x="${x}" y="${y + index * size * 1.4}">${escaped(line)}</tspan>`)
  return `<text x="${x}" y="${y}" font-family="Microsoft YaHei, Arial" font-size="${size}" fill="${fill}">${spans.join("")}</text>`
}

const group = (id: string, bounds: ReadonlyArray<number>, content: string) =>
  `<g id="${id}" data-pptx-bounds="${bounds.join(" ")}">${content}</g>`

const card = (index: number, text: string, width: number) => {
  const step = (width - 120) / 3
  const x = 60 + index * step
  const box = `<rect x="${x}" y="200" width="${step - 20}" height="400" rx="12" fill="#F1F5F9"/>`
  const number = paragraph(`0${index + 1}`, { x: x + 24, y: 260, width: 80, size: 32, fill: accent })
  return group(
    `card${index + 1}`,
    [x, 200, step - 20, 400],
    box + number + paragraph(text, { x: x + 24, y: 320, width: step - 68, size: 20, lines: 8 }),
  )
}

const titlePage = ({ title, purpose }: Page, width: number) =>
  `<rect id="background" width="${width}" height="720" fill="${ink}"/>` +
  group(
    "title",
    [80, 220, width - 160, 280],
    `<rect x="80" y="220" width="96" height="8" fill="${accent}"/>` +
      paragraph(title, { x: 80, y: 310, width: width - 160, size: 52, lines: 2, fill: "#FFFFFF" }) +
      paragraph(purpose, { x: 80, y: 440, width: width - 160, size: 22, lines: 2, fill: "#CBD5E1" }),
  )

const contentPage = ({ title, purpose, pageNumber, totalPages }: Page, width: number) =>
  `<rect id="background" width="${width}" height="720" fill="#FFFFFF"/>` +
  group("header", [60, 60, width - 120, 90], paragraph(title, { x: 60, y: 120, width: width - 120, size: 38 })) +
  [purpose, title, `${title}：${purpose}`].map((text, index) => card(index, text, width)).join("") +
  group(
    "footer",
    [60, 640, width - 120, 40],
    paragraph(`${pageNumber} / ${totalPages}`, { x: 60, y: 668, width: 200, size: 16, fill: "#475569" }),
  )

const titled = new Set(["cover", "section", "ending"])

export const drawPage = (page: Page): string => {
  const width = Number(page.viewBox.split(" ")[2])
  const content = (titled.has(page.pageType) ? titlePage : contentPage)(page, width)
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${page.viewBox}" data-pptx-page-role="${page.pageType}">${content}</svg>`
}
