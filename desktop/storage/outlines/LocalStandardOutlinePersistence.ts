/*
 * Stores the planned pages of a deck and compares them with what is already drawn. A save checks
 * that pages and event belong to the new project state, then replaces the outline in the same dual
 * write that stores the project and its event. Reading goes by an exact revision or by the latest
 * one that has pages. The generation plan joins that latest outline with the rows of the slides
 * and a digest of each SVG file, read from disk at the time of the call.
 */
import { createHash } from "node:crypto"
import { readFile } from "node:fs/promises"
import { outlinePageSchema, type OutlinePage } from "@vantelo/contracts/outline"
import type { ProjectEvent, ProjectSnapshot } from "@vantelo/contracts/project"
import { requireArtifactFile } from "../artifactFile.ts"
import { dualWrite, dualWriteRules } from "../dualWrite.ts"
import { loadProject } from "../loadProject.ts"
import { canonicalProjectFolder } from "../../files/paths.ts"
import { DatabaseStore } from "../DatabaseStore.ts"
import type { Row } from "../ProductDatabase.ts"
import { isSameProject } from "../projectIdentity.ts"
import { hasOwnEvents, parseStateChange, type ProjectStateChange } from "../ProjectStateChange.ts"
import { recordTable } from "../recordTable.ts"
import { requireRelations, type Relations } from "../requireRelations.ts"

/**
 * All pages must carry the id of `project` and its `statusRevision`, not those of
 * `previousProject`.
 */
export interface OutlineChange {
  readonly previousProject: ProjectSnapshot
  readonly project: ProjectSnapshot
  readonly outline: readonly OutlinePage[]
  readonly event: ProjectEvent
}

/** A page that is already drawn. */
export interface GeneratedArtifact {
  readonly pageKey: string
  /** The SHA-256 of its SVG file. */
  readonly outputDigest: string
}

/** What is to be generated, and what of it exists. */
export interface GenerationPlan {
  readonly outline: readonly OutlinePage[]
  /**
   * Made from the same rows as `generatedArtifacts`, so both lists have the same length and order.
   */
  readonly generatedPageNumbers: readonly number[]
  readonly generatedArtifacts: readonly GeneratedArtifact[]
}

const outlineTable = recordTable("outline_pages", outlinePageSchema, {
  id: "id",
  project_id: "projectId",
  revision: "projectRevision",
  page_index: "pageNumber",
  page_type: "pageType",
  title: "title",
  purpose: "purpose",
  is_locked: ["locked", "flag"],
  updated_at: "updatedAt",
})

/** The planned pages of each deck, kept for one revision of its project at a time. */
export class LocalStandardOutlinePersistence extends DatabaseStore {
  /**
   * Inside the method the bare name `loadProject` means the imported function, so this doesn't
   * call itself.
   */
  async loadProject(projectId: string): Promise<ProjectSnapshot | undefined> {
    return loadProject(this.database, projectId)
  }

  /**
   * Matches the exact revision. If the outline was saved at revision 4 and the project is now at
   * 5, asking for 5 gives an empty list, while `loadLatest` still finds the pages.
   */
  async load(projectId: string, revision: number): Promise<OutlinePage[]> {
    return this.database
      .prepare("SELECT * FROM outline_pages WHERE project_id = ? AND revision = ? ORDER BY page_index")
      .all(projectId, revision)
      .map(outlineTable.fromRow)
  }

  /** Whatever has happened since it was written. */
  async loadLatest(projectId: string): Promise<OutlinePage[]> {
    // Without any rows `max(revision)` is null, which equals nothing, so the result is an empty
    // list.
    return this.database
      .prepare(
        `SELECT * FROM outline_pages
         WHERE project_id = ?1 AND revision = (SELECT max(revision) FROM outline_pages WHERE project_id = ?1)
         ORDER BY page_index`,
      )
      .all(projectId)
      .map(outlineTable.fromRow)
  }

  async loadGenerationPlan(projectId: string): Promise<GenerationPlan> {
    const project = loadProject(this.database, projectId)
    if (!project) throw new Error("Project not found")
    const slides = this.database
      .prepare("SELECT page_key, page_index, svg_source_path FROM slides WHERE project_id = ? ORDER BY page_index")
      .all(projectId)
    // One slide with an invalid path or an unreadable file makes the whole plan fail, rather than
    // being left out of it.
    return {
      outline: await this.loadLatest(projectId),
      generatedPageNumbers: slides.map((slide) => Number(slide["page_index"])),
      generatedArtifacts: await Promise.all(slides.map((slide) => digestSlide(project, slide))),
    }
  }

  /** Replaces the outline, that of earlier revisions too. */
  async save({ previousProject, project, outline, event }: OutlineChange): Promise<void> {
    const change = parseStateChange({ previousProject, project, events: [event] })
    // Parsed before the write begins, so a malformed page fails while the old outline is still
    // untouched.
    const pages = outline.map((page) => outlinePageSchema.parse(page))
    requireRelations(relations, { ...change, pages })
    await dualWrite(this.database, dualWriteRules.outline, {
      ...change,
      // Deletes by project and not by revision, so one outline remains at most. An empty `outline`
      // therefore clears it. If an insert fails, the deletion is undone with it.
      beforeSnapshot: () => {
        this.database.prepare("DELETE FROM outline_pages WHERE project_id = ?").run(change.project.id)
        for (const page of pages) outlineTable.insert(this.database, page)
      },
    })
  }
}

const relations: Relations<ProjectStateChange & { readonly pages: readonly OutlinePage[] }> = [
  ["Outline changed the Project identity", ({ previousProject, project }) => isSameProject(previousProject, project)],
  [
    "Outline records belong to another Project, revision or Session",
    (change) =>
      hasOwnEvents(change, 1) &&
      change.pages.every(
        ({ projectId, projectRevision }) =>
          projectId === change.project.id && projectRevision === change.project.statusRevision,
      ),
  ],
]

const digestSlide = async ({ projectPath }: ProjectSnapshot, slide: Row): Promise<GeneratedArtifact> => {
  const source = String(slide["svg_source_path"])
  // Accepts `svg_output/01_cover.svg` but not `svg_output/../x.svg`, since digits must follow the
  // slash. A page type with anything but the letters a to z would give a file name that is refused
  // here.
  if (!/^svg_output\/[0-9]+_[a-z]+\.svg$/.test(source)) throw new Error("Generated SVG path is invalid")
  const folder = await canonicalProjectFolder(projectPath)
  // The pattern sees only text. This check finds a file that is a symbolic link to a place outside
  // the project, so it has to come before the file is read.
  const { path } = requireArtifactFile(folder, "svg_output", source, "Generated SVG escapes the Project")
  const outputDigest = createHash("sha256")
    .update(await readFile(path))
    .digest("hex")
  return { pageKey: String(slide["page_key"]), outputDigest }
}
