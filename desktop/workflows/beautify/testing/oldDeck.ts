/*
 * Draws slides as SVG pages and has the real presentation runtime export them, so that tests get a
 * genuine PowerPoint file with old-fashioned content. Each page is a title plus one of four kinds
 * of content, chosen in turn by the slide's number, which also decides on notes, hiding and the
 * picture's colour. The same number of slides therefore gives the same pages each time. The pages
 * go into a temporary project, the export reads them from there, and the finished deck is copied
 * out before that project is disposed of.
 */
import { copyFileSync, mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import sharp from "sharp"
import { runRuntimePptxExport } from "../../../runtime/deck/runRuntimePptxExport.ts"
import { realSkillPack } from "../../../runtime/testing/realSkillPack.ts"
import { projectWithPack } from "../../../runtime/testing/projectWithPack.ts"

/**
 * Takes one array for each paragraph and one string for each line in it. Texts go into the markup
 * unescaped, which lets a link through as an element, so a caller has to escape a plain ampersand
 * itself.
 */
const words = (id: string, y: number, ...paragraphs: ReadonlyArray<readonly string[]>) => {
  // Only the first line of a paragraph is marked, which tells a new paragraph from a line that
  // merely wraps.
  const lines = paragraphs.flatMap((texts) => texts.map((text, at) => ({ text, mark: at === 0 })))
  // The index runs on across paragraphs. With y at 200 and paragraphs of one and two lines, the
  // baselines are 200, 230 and 260, and the bounds start at 170 with a height of 120.
  const spans = lines.map(({ text, mark }, at) => {
    const begins = mark ? ` data-paragraph-line-break=""` : ""
    return `<tspan x="60" y="${y + at * 30}"${begins}>${text}</tspan>`
  })
  const text = `<text id="${id}-text" font-family="Arial" font-size="20" fill="#222222">${spans.join("")}</text>`
  return `<g id="${id}" data-pptx-bounds="50 ${y - 30} 700 ${lines.length * 30 + 30}">${text}</g>`
}

/**
 * The JSON stands in the markup as it is, so the content may not hold "<" or "&". The grey
 * rectangle fills the same area as the bounds.
 */
const native = (kind: "table" | "chart", content: object, y: number) =>
  `<g id="${kind}" data-pptx-bounds="60 ${y} 600 200" data-pptx-replace-with="${kind}"><metadata type="application/json">${JSON.stringify(content)}</metadata><rect id="${kind}-area" x="60" y="${y}" width="600" height="200" fill="#DDDDDD"/></g>`

/**
 * Slides take these in turn: paragraphs with a link and a photograph, a typed list, a table, a
 * chart. A kind added here shifts what later slides show, and which of them are hidden.
 */
const contents: ReadonlyArray<(number: number, picture: string) => string> = [
  (number, picture) =>
    words(
      "body",
      200,
      [`Costs of plan ${number}`],
      [`Prepared for the <a href="https://example.com/board">board</a>,`, "which meets in May"],
    ) +
    `<g id="photo" data-pptx-bounds="800 200 300 200"><image id="photo-image" x="800" y="200" width="300" height="200" href="${picture}"><title>Harbour ${number}</title></image></g>`,
  (number) =>
    words("body", 200, ["• First the bridge"], ["• Then the harbour,", "with its cranes"], [`• ${number} ships a day`]),
  (number) =>
    native(
      "table",
      {
        rows: [
          ["Port", "Ships"],
          ["北港", String(number * 11)],
          ["Total", "99.5 %"],
        ],
      },
      200,
    ),
  (number) => {
    // Each series has three values, one for each category. A fraction and a negative number are
    // among them.
    const series = [
      { name: "Cargo", values: [number, 4.5, -2] },
      { name: "Mail", values: [3, 1, 2] },
    ]
    return native("chart", { type: "column", categories: ["2023", "2024", "第三年"], series }, 200)
  },
]

/**
 * Notes come every third slide (1, 4, 7) and hiding every fourth (2, 6, 10). As there are four
 * kinds of content, the hidden slides are the ones with the typed list, while the notes wander
 * over all four kinds.
 */
const page = (number: number, picture: string) => {
  const title = `<g id="title" data-pptx-placeholder="title" data-pptx-bounds="50 40 1100 60"><text id="title-text" x="60" y="80" font-family="Arial" font-size="32" fill="#000000">Harbour &amp; 港口 ${number}</text></g>`
  const notes = number % 3 === 1 ? `<metadata data-pptx-notes="">Smile on slide ${number}.\nThen go on.</metadata>` : ""
  const hidden = number % 4 === 2 ? ` data-pptx-hidden=""` : ""
  // Slides count from 1 and the array from 0: slide 5 gives 4 % 4 = 0, the first kind again.
  const content = contents[(number - 1) % contents.length]!(number, picture)
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720" data-pptx-page-role="content"${hidden}>${notes}<rect id="background" width="1280" height="720" fill="#FFFFFF"/>${title}${content}</svg>`
}

const pictureOf = async (number: number) => {
  // The red part changes with the slide, so neighbouring pictures differ: 47 for slide 1, 94 for
  // slide 2, and 282 % 256 = 26 for slide 6.
  const background = { r: (number * 47) % 256, g: 90, b: 160 }
  const png = await sharp({ create: { width: 60, height: 40, channels: 3, background } })
    .png()
    .toBuffer()
  return `data:image/png;base64,${png.toString("base64")}`
}

/** Writes a deck that needs a new look: lists, tables, charts, photographs, notes and hidden slides, in two languages. */
export const writeOldDeck = async (file: string, slides: number): Promise<void> => {
  // Both are disposed of when the function ends, also after a failure, and in reverse order: the
  // project first, then the pack.
  using pack = await realSkillPack()
  using old = projectWithPack({})
  const folder = join(old.path, "svg_output")
  mkdirSync(folder, { recursive: true })
  for (let number = 1; number <= slides; number++) {
    // The padding keeps the names in slide order when sorted, up to slide 99.
    const name = `${String(number).padStart(2, "0")}_content.svg`
    writeFileSync(join(folder, name), page(number, await pictureOf(number)))
  }
  const runtime = await pack.resolver.resolve(old.task.project)
  const artifact = await runRuntimePptxExport({ ...old.task, runtime, version: 1, expectedPageCount: slides })
  // This has to happen inside the function, because the staged file lies in the temporary project.
  copyFileSync(join(old.path, artifact.stagedPptxPath), file)
}
