import type { GeneratedSlide } from "@vantelo/contracts/generatedSlide"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { SlideImageResource } from "@vantelo/contracts/slideEditing"
import { canonicalProjectFolder } from "../../files/paths.ts"
import { sha256 } from "../../files/sha256.ts"
import { slideTable } from "../../storage/pages/slideTable.ts"
import type { ProductDatabase, Row } from "../../storage/ProductDatabase.ts"
import { findProject } from "../../storage/SqliteProjectRepository.ts"
import { pageSource, readSvg } from "../stores/calibrationFiles.ts"
import { listStoredEditorImageResources, resolveStoredImageResources } from "./imageResources.ts"
import { forLists, PreviewPictures } from "./PreviewPictures.ts"
import type { SvgImageReference } from "./XmlSvgEditTransformer.ts"

export interface LoadedSlide {
  readonly project: ProjectSnapshot
  readonly slide: GeneratedSlide
  /** The page as it would be exported. */
  readonly svg: string
  readonly sourceDigest: string
  /** Nobody may change it. */
  readonly isLocked: boolean
}

export interface IndexedSlide {
  readonly slide: GeneratedSlide
  readonly title?: string
  readonly locked: boolean
}

export interface SlideIndex {
  readonly project: ProjectSnapshot
  readonly slides: readonly IndexedSlide[]
}

/** The pages of a deck, as their editor needs them. */
export class LocalSlideEditingPersistence {
  readonly #database: ProductDatabase
  readonly #pictures: PreviewPictures

  constructor(database: ProductDatabase, pictures = new PreviewPictures(forLists)) {
    this.#database = database
    this.#pictures = pictures
  }

  async load(projectId: string, slideId: string): Promise<LoadedSlide | undefined> {
    if (projectId.trim() === "" || slideId.trim() === "") throw new Error("Project ID and Slide ID are required")
    const project = findProject(this.#database, projectId)
    const row = this.#database.prepare("SELECT * FROM slides WHERE id = ? AND project_id = ?").get(slideId, projectId)
    if (!project || !row) return undefined
    return loadedFrom(await canonicalProjectFolder(project.projectPath), project, indexed(row))
  }

  /** All pages of the index. */
  async loadAll({
    project,
    slides,
  }: SlideIndex): Promise<readonly (IndexedSlide & { readonly loaded: LoadedSlide })[]> {
    const folder = await canonicalProjectFolder(project.projectPath)
    return slides.map((slide) => ({ ...slide, loaded: loadedFrom(folder, project, slide) }))
  }

  async loadIndex(projectId: string): Promise<SlideIndex | undefined> {
    if (projectId.trim() === "") throw new Error("Project ID is required")
    const project = findProject(this.#database, projectId)
    if (!project) return undefined
    const rows = this.#database.prepare("SELECT * FROM slides WHERE project_id = ? ORDER BY page_index, id")
    return { project, slides: rows.all(projectId).map(indexed) }
  }

  /** What may take the place of a picture on a page. */
  listImages(project: ProjectSnapshot): Promise<readonly SlideImageResource[]> {
    return listStoredEditorImageResources(this.#database, project, this.#pictures)
  }

  async resolveImageResources(projectId: string, ids: readonly string[]): Promise<readonly SvgImageReference[]> {
    const project = findProject(this.#database, projectId)
    return project ? resolveStoredImageResources(this.#database, project, ids) : []
  }

  /** The number of the slide's next revision. */
  async nextVersion(projectId: string, slideId: string): Promise<number> {
    const row = this.#database
      .prepare(
        "SELECT COUNT(*) AS count, MAX(version) AS last FROM slide_revisions WHERE project_id = ? AND slide_id = ?",
      )
      .get(projectId, slideId)
    return Math.max(Number(row?.["count"] ?? 0), Number(row?.["last"] ?? 0)) + 1
  }
}

const loadedFrom = (folder: string, project: ProjectSnapshot, { slide, locked }: IndexedSlide): LoadedSlide => {
  const svg = readSvg(pageSource(folder, slide.svgSourcePath))
  return { project, slide, svg, sourceDigest: sha256(svg), isLocked: locked }
}

const indexed = (row: Row): IndexedSlide => {
  const title = typeof row["title"] === "string" ? row["title"].trim() : ""
  return { slide: slideTable.fromRow(row), ...(title && { title }), locked: row["is_locked"] === 1 }
}
