import { lstat, mkdir, readdir, readFile, realpath } from "node:fs/promises"
import { basename, join } from "node:path"
import { trimmedText } from "@vantelo/contracts/conventions"
import * as z from "zod"
import { requireAbsolute } from "../../files/paths.ts"
import { replaceFile } from "../../files/replaceFile.ts"
import { findOwnedFolder, requireOwnedFolder } from "../ownedFolder.ts"
import { assertSafeTemplateSvg } from "./assertSafeTemplateSvg.ts"
import { MOST_TEMPLATE_PAGES } from "./templateLimits.ts"
import { type GeneratedTemplatePage, validateGeneratedTemplatePage } from "./validateGeneratedTemplatePage.ts"

/** The pages that the agent has saved for a template. They outlive its turns, and the next one goes on with them. */

const FOLDER = "authoring-pages"
const MANIFEST = "manifest.json"

export const draftIdSchema = z.string().regex(/^[A-Za-z0-9][\w-]{0,127}$/)
export const pageRoleSchema = z.string().regex(/^[a-z][a-z0-9_-]{0,39}$/)
export const templateSvgSchema = trimmedText(1, 2_097_152)

type StagedRoster = z.infer<typeof rosterSchema>
const rosterSchema = z.strictObject({
  schemaVersion: z.literal(1),
  draftId: draftIdSchema,
  kind: z.enum(["layout", "deck"]),
  /** That of the latest turn. */
  sessionId: z.string().min(1),
  totalPages: z.int().min(1).max(MOST_TEMPLATE_PAGES),
})

const pageSchema = z.strictObject({
  schemaVersion: z.literal(1),
  pageNumber: z.int().min(1).max(MOST_TEMPLATE_PAGES),
  role: pageRoleSchema,
  svg: templateSvgSchema,
})

export interface AuthoringProgress {
  readonly completedPages: number
  readonly totalPages: number
  readonly nextPageNumber: number
}

export interface StagedTemplate {
  readonly draftPath: string
  readonly draftId: string
  readonly kind: string
  readonly totalPages: number
}

/** How far the agent has come, if it has begun. */
export const inspectStagedUserTemplateProgress = async ({
  draftPath,
  draftId,
  kind,
  totalPages,
}: StagedTemplate): Promise<AuthoringProgress | undefined> => {
  requireAbsolute("Template draft path", draftPath)
  if (basename(draftPath) !== draftId) throw new Error("Template draft path does not match the draft ID")
  const draft = await realpath(draftPath)
  const roster = await readStagedRoster(draft)
  if (!roster) return undefined
  if (roster.draftId !== draftId || roster.kind !== kind || roster.totalPages !== totalPages) {
    throw new Error("Staged template authoring roster does not match the active draft")
  }
  const { length: completedPages } = await readStagedPages(draft)
  if (completedPages > totalPages) throw new Error("Staged template authoring roster exceeds totalPages")
  return { completedPages, totalPages, nextPageNumber: completedPages + 1 }
}

const stagingFolder = async (draft: string): Promise<string | undefined> => {
  const analysis = await findOwnedFolder(draft, "analysis")
  return analysis && findOwnedFolder(analysis, FOLDER)
}

const readStagedRoster = async (draft: string): Promise<StagedRoster | undefined> => {
  const folder = await stagingFolder(draft)
  if (folder === undefined || !(await readdir(folder)).includes(MANIFEST)) return undefined
  return rosterSchema.parse(await readRecord(join(folder, MANIFEST)))
}

/** In their order, each as sound as when it was saved. */
export const readStagedPages = async (draft: string): Promise<readonly GeneratedTemplatePage[]> => {
  const folder = await stagingFolder(draft)
  if (folder === undefined) return []
  const names = (await readdir(folder)).filter((name) => /^\d\d\.json$/.test(name)).toSorted()
  const pages = await Promise.all(names.map(async (name) => pageSchema.parse(await readRecord(join(folder, name)))))
  if (pages.some(({ pageNumber }, index) => pageNumber !== index + 1)) {
    throw new Error("Staged template pages must be contiguous and start at page 1")
  }
  return pages.map(({ pageNumber, role, svg }) => {
    const page = { pageNumber, role, svg }
    assertSafeTemplateSvg(svg)
    validateGeneratedTemplatePage(page)
    return page
  })
}

const readRecord = async (path: string): Promise<unknown> => {
  if (!(await lstat(path)).isFile()) throw new Error("Staged template page must be a real file")
  return JSON.parse(await readFile(path, "utf8"))
}

/** Saves a page in place of the one that has its number. */
export const stageTemplatePage = async (
  draft: string,
  roster: Omit<StagedRoster, "schemaVersion">,
  page: GeneratedTemplatePage,
): Promise<void> => {
  const analysis = await requireOwnedFolder(draft, "analysis")
  await mkdir(join(analysis, FOLDER), { recursive: true })
  const folder = await requireOwnedFolder(analysis, FOLDER)
  const write = (name: string, record: object) =>
    replaceFile(join(folder, name), `${JSON.stringify({ schemaVersion: 1, ...record })}\n`)
  write(MANIFEST, rosterSchema.omit({ schemaVersion: true }).parse(roster))
  write(`${String(page.pageNumber).padStart(2, "0")}.json`, page)
}
