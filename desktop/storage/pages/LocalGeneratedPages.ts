import { randomUUID } from "node:crypto"
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs"
import { join } from "node:path"
import { generatedSlideSchema, type GeneratedSlide, type SlidePageRole } from "@vantelo/contracts/generatedSlide"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { canonicalProjectFolder } from "../../files/paths.ts"
import { onceReleased } from "../../files/onceReleased.ts"
import { prepareReplacement } from "../../files/replaceFile.ts"
import { dualWrite, dualWriteAt, dualWriteRules } from "../dualWrite.ts"
import { pageFile, pageKeyOf } from "../pageFiles.ts"
import { DatabaseStore } from "../DatabaseStore.ts"
import type { Row } from "../ProductDatabase.ts"
import { saveRow } from "../rows.ts"
import { parseStateChange, type ProjectStateChange } from "../ProjectStateChange.ts"
import { slideTable } from "./slideTable.ts"

export interface GeneratedPage {
  readonly pageNumber: number
  readonly totalPages: number
  readonly role: SlidePageRole
  readonly svg: string
  /** Those that the page shows, as names in the project's folder of images. */
  readonly pictures: readonly string[]
}

export interface PageSave extends ProjectStateChange {
  readonly page: GeneratedPage
}

/** The pages that the agent has drawn, each with its row and its file. */
export class LocalGeneratedPages extends DatabaseStore {
  /** Those saved since then. Without those whose files somebody has removed: they have to be drawn again. */
  async pageNumbers(projectId: string, since = ""): Promise<readonly number[]> {
    const rows = this.database
      .prepare(
        `SELECT page_index, svg_source_path, project_path FROM slides JOIN projects ON projects.id = project_id
         WHERE project_id = ? AND slides.updated_at >= ? ORDER BY page_index`,
      )
      .all(projectId, since)
    const isThere = (row: Row) => existsSync(join(String(row["project_path"]), String(row["svg_source_path"])))
    return rows.filter(isThere).map((row) => Number(row["page_index"]))
  }

  /** Whether the user polishes the deck already: then its pages are no longer the agent's to draw. */
  async hasCalibration(projectId: string): Promise<boolean> {
    const row = this.database.prepare("SELECT 1 FROM calibration_versions WHERE project_id = ? LIMIT 1").get(projectId)
    return row !== undefined
  }

  /** Puts the page in the place of the one that had its number. Pages beyond the deck's new end go. */
  async save({ page, ...input }: PageSave): Promise<GeneratedSlide> {
    const change = parseStateChange(input)
    const folder = await canonicalProjectFolder(change.project.projectPath)
    const slide = this.#slideFor(change.project, page)
    const path = join(folder, slide.svgSourcePath)
    using previous = existsSync(path) ? prepareReplacement(path, readFileSync(path)) : undefined
    using file = prepareReplacement(path, page.svg)
    dualWriteAt(folder, this.database, dualWriteRules.recovery, {
      ...change,
      beforeSnapshot: () => {
        this.#removeBeyond(change.project.id, page.totalPages)
        this.#saveRow(slide)
        this.#savePictures(slide, page.pictures)
      },
      afterSnapshot: (onFailure) => {
        file.putInPlace()
        onFailure(previous?.putInPlace ?? (() => onceReleased(() => rmSync(path, { force: true }))))
      },
    })
    await this.tidy(change.project)
    return slide
  }

  /** Removes the pages beyond the project's new page count. */
  async shorten(input: ProjectStateChange): Promise<void> {
    const change = parseStateChange(input)
    const beforeSnapshot = () => this.#removeBeyond(change.project.id, change.project.pageCount)
    await dualWrite(this.database, dualWriteRules.recovery, { ...change, beforeSnapshot })
    await this.tidy(change.project)
  }

  /**
   * Removes page files without a row: those of an earlier role or a longer deck, and what a process left that died before
   * its commit. The check would take them for pages.
   */
  async tidy({ id, projectPath }: Pick<ProjectSnapshot, "id" | "projectPath">): Promise<void> {
    const folder = join(await canonicalProjectFolder(projectPath), OUTPUT)
    // Read after the wait, in which another page may have been saved.
    const rows = this.database.prepare("SELECT svg_source_path FROM slides WHERE project_id = ?").all(id)
    const known = new Set(rows.map((row) => row["svg_source_path"]))
    const strays = readdirSync(folder).filter((name) => isPageName.test(name) && !known.has(`${OUTPUT}/${name}`))
    for (const name of strays) onceReleased(() => rmSync(join(folder, name), { force: true }))
  }

  /** The page keeps the id that its number had. */
  #slideFor({ id: projectId, updatedAt }: ProjectSnapshot, { pageNumber, totalPages, role }: GeneratedPage) {
    const row = this.database
      .prepare("SELECT id, created_at FROM slides WHERE project_id = ? AND page_index = ?")
      .get(projectId, pageNumber)
    return generatedSlideSchema.parse({
      id: row?.["id"] ?? randomUUID(),
      projectId,
      pageKey: pageKeyOf(pageNumber, totalPages),
      pageIndex: pageNumber,
      pageType: role,
      status: "GENERATED",
      svgSourcePath: pageFile(pageNumber, role, totalPages),
      createdAt: row?.["created_at"] ?? updatedAt,
      updatedAt,
    })
  }

  #saveRow(slide: GeneratedSlide) {
    const known = this.database.prepare("SELECT is_locked FROM slides WHERE id = ?").get(slide.id)
    const state = { is_locked: known?.["is_locked"] ?? 0, has_unsaved_changes: 0, quality_status: null }
    saveRow(this.database, "slides", { ...slideTable.rowOf(slide), ...state })
  }

  #savePictures({ id: slideId, projectId, updatedAt }: GeneratedSlide, names: readonly string[]) {
    const known = this.database.prepare("SELECT 1 FROM resources WHERE project_id = ? AND path = ?")
    const insertion = this.database.prepare(
      `INSERT INTO resources (id, project_id, slide_id, type, name, path, status, created_at, updated_at)
       VALUES (?, ?, ?, 'image', ?, ?, 'READY', ?, ?)`,
    )
    for (const name of new Set(names)) {
      const path = `images/${name}`
      if (!known.get(projectId, path)) insertion.run(randomUUID(), projectId, slideId, name, path, updatedAt, updatedAt)
    }
  }

  /** Issues of earlier checks stay, as issues of the deck. */
  #removeBeyond(projectId: string, totalPages: number) {
    const beyond = "project_id = ? AND page_index > ?"
    const slides = `SELECT id FROM slides WHERE ${beyond}`
    this.database
      .prepare(
        `UPDATE quality_issues SET slide_id = NULL, page_index = NULL, page_key = NULL WHERE slide_id IN (${slides})`,
      )
      .run(projectId, totalPages)
    this.database
      .prepare(`DELETE FROM ai_slide_edit_authorizations WHERE slide_id IN (${slides})`)
      .run(projectId, totalPages)
    this.database.prepare(`DELETE FROM slides WHERE ${beyond}`).run(projectId, totalPages)
  }
}

const OUTPUT = "svg_output"
const isPageName = /^\d+_[a-z]+\.svg$/
