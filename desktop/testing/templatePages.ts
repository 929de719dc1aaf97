/** A template as a good model would make it from the look of a deck: one page for each slide, in the deck's own colours. */
import type { AuthoringEvidence } from "../templates/source/readTemplateSource.ts"

export interface TemplateWish {
  readonly draftId: string
  readonly kind: "brand" | "style" | "layout" | "deck"
  readonly evidence: AuthoringEvidence
  readonly resume?: { readonly completedPages: number }
}

/** The last line of the prompt. */
export const templateWish = (prompt: string): TemplateWish | undefined => {
  const [, record] = /\n(\{"schemaVersion":1,"draftId":.*\})$/.exec(prompt) ?? []
  return record === undefined ? undefined : (JSON.parse(record) as TemplateWish)
}

const hasPages = ({ kind }: TemplateWish) => kind === "layout" || kind === "deck"

/** What is drawn first lies below everything else. */
const groundOf = (structure: string) => /<rect [^>]*fill="(#[\da-f]{6})"/i.exec(structure)?.[1] ?? "#FFFFFF"

const luminance = (color: string) => Number.parseInt(color.slice(3, 5), 16)

const drawTemplatePage = ({ evidence }: TemplateWish, index: number) => {
  const { canvas, fonts, colors, approvedAssets, pages } = evidence
  const { structureSvg } = pages[index]!
  const ground = groundOf(structureSvg)
  const ink = luminance(ground) > 128 ? "#101417" : "#FFFFFF"
  const accent = colors.find((color) => /#(?!(..)\1\1)/.test(color) && color !== ground) ?? ink
  const text = (id: string, y: number, size: number, words: string) =>
    `<text id="${id}" x="80" y="${y}" font-family="${fonts[0] ?? "Arial"}" font-size="${size}" fill="${ink}" data-pptx-carrier="true">${words}</text>`
  const logo = approvedAssets.find(({ mediaType }) => mediaType === "image")
  const size = `width="${canvas.width}" height="${canvas.height}"`
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${canvas.width} ${canvas.height}" data-pptx-master="own" data-pptx-master-name="Own" data-pptx-layout="page-${index + 1}" data-pptx-layout-name="Page ${index + 1}">
<rect id="ground" x="0" y="0" ${size} fill="${ground}"/>
<rect id="bar" x="0" y="0" width="24" height="${canvas.height}" fill="${accent}"/>
<g id="title" data-pptx-placeholder="title" data-pptx-bounds="80 40 ${canvas.width - 240} 80">${text("title-text", 96, 40, "Title")}</g>
<g id="body" data-pptx-placeholder="body" data-pptx-bounds="80 160 ${canvas.width - 240} 420">${text("body-text", 200, 24, "Points")}</g>
${logo ? `<image id="logo" x="${canvas.width - 120}" y="30" width="90" height="50" href="../images/${logo.id}${logo.extension}"/>` : ""}</svg>`
}

/** The input for the next page, if one is missing. */
export const nextTemplatePage = (wish: TemplateWish, saved: number): object | undefined => {
  const index = (wish.resume?.completedPages ?? 0) + saved
  const { draftId, kind, evidence } = wish
  const page = hasPages(wish) ? evidence.pages[index] : undefined
  if (!page) return undefined
  const roster = { draftId, kind, totalPages: evidence.pages.length }
  const role = page.roleCandidates[0] ?? "content"
  return { ...roster, pageNumber: index + 1, role, svg: drawTemplatePage(wish, index) }
}

export const completeTemplate = (wish: TemplateWish): object => {
  const { draftId, kind, evidence } = wish
  const logo = evidence.approvedAssets.find(({ mediaType }) => mediaType === "image")
  const colors = evidence.colors.map((color) => `- ${color}`).join("\n")
  return {
    draftId,
    kind,
    pages: [],
    retainedContent: [],
    warnings: [],
    designSpec: `---\nkind: ${kind}\n${kind}_id: ${draftId}\n---\n\n# Our look\n\nFont: ${evidence.fonts[0] ?? "Arial"}\n\n${colors}\n`,
    approvedAssetIds: hasPages(wish) && logo ? [logo.id] : [],
    ...(hasPages(wish) && { pageCount: evidence.pages.length }),
  }
}
