/** A template as a good model would make it from the look of a deck: one page for each slide. */
import { hasPages } from "../templates/pages/hasPages.ts"
import type { AuthoringEvidence } from "../templates/source/readTemplateSource.ts"
import { pageFromStructure } from "./pageFromStructure.ts"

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

/** The input for the next page, if one is missing. */
export const nextTemplatePage = (wish: TemplateWish, saved: number): object | undefined => {
  const index = (wish.resume?.completedPages ?? 0) + saved
  const { draftId, kind, evidence } = wish
  const page = hasPages(kind) ? evidence.pages[index] : undefined
  if (!page) return undefined
  const roster = { draftId, kind, totalPages: evidence.pages.length }
  const isLast = index === evidence.pages.length - 1
  const content = index === 0 ? "subtitle" : isLast ? "chart" : "points"
  const role = content === "chart" ? "data" : (page.roleCandidates[0] ?? "content")
  const svg = pageFromStructure(page.structureSvg, evidence.canvas, index + 1, content)
  return { ...roster, pageNumber: index + 1, role, svg }
}

export const completeTemplate = (wish: TemplateWish): object => {
  const { draftId, kind, evidence } = wish
  const drawn = hasPages(kind) ? evidence.pages.map(({ structureSvg }) => structureSvg).join("") : ""
  const colors = evidence.colors.map((color) => `- ${color}`).join("\n")
  return {
    draftId,
    kind,
    pages: [],
    retainedContent: [],
    warnings: [],
    designSpec: `---\nkind: ${kind}\n${kind}_id: ${draftId}\n---\n\n# Our look\n\nFont: ${evidence.fonts[0] ?? "Arial"}\n\n${colors}\n`,
    approvedAssetIds: evidence.approvedAssets.map(({ id }) => id).filter((id) => drawn.includes(id)),
    ...(hasPages(kind) && { pageCount: evidence.pages.length }),
  }
}
