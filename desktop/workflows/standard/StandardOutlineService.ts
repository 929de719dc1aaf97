/*
 * Saves an edited outline as the next revision of its project, together with an event for the
 * history. The stored project is first checked against what the caller has seen, then the pages
 * are stamped and validated, and project, pages and event go to persistence in one call. A
 * confirmation opened at the earlier revision no longer matches after this and has to be opened
 * again.
 */
import { type OutlinePage, type StandardOutlineItem, standardOutlineSchema } from "@vantelo/contracts/outline"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { workEvent } from "../../lifecycle/project/projectEvents.ts"
import { requireSeenProject, type SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import type { LocalStandardOutlinePersistence } from "../../storage/outlines/LocalStandardOutlinePersistence.ts"

export interface StandardOutlineOptions {
  readonly persistence: Pick<LocalStandardOutlinePersistence, "loadProject" | "save">
  readonly id: () => string
  readonly now?: () => string
}

export interface SavedOutline {
  readonly project: ProjectSnapshot
  readonly outline: readonly OutlinePage[]
}

/** Keeps the outline as its user has changed it. Each one is a new revision of the project, and so a new question. */
export class StandardOutlineService {
  readonly #options: StandardOutlineOptions

  constructor(options: StandardOutlineOptions) {
    this.#options = options
  }

  async save({
    pages,
    ...seen
  }: SeenProject & { readonly pages: readonly StandardOutlineItem[] }): Promise<SavedOutline> {
    const { persistence, id, now } = this.#options
    const previousProject = requireSeenProject(await persistence.loadProject(seen.projectId), seen, {
      workflowType: "generate-pptx",
      isReady: ({ status }) => status === "WAITING_SOLUTION_CONFIRMATION",
      complaint: "Outline editing requires the standard solution confirmation state",
    })
    const updatedAt = now?.() ?? new Date().toISOString()
    // Project, pages and event carry the same number: an edit made at revision 7 stamps 8 on all
    // three. The final confirmation loads the outline by the project's revision, so pages under
    // another number would not be found.
    const projectRevision = previousProject.statusRevision + 1
    // The stamps come after the spread and so replace fields of the same name. An outline that
    // breaks the schema throws before anything is saved.
    const outline = standardOutlineSchema.parse(
      pages.map((page) => ({ ...page, projectId: previousProject.id, projectRevision, updatedAt })),
    )
    const pageCount = outline.length
    const project = { ...previousProject, pageCount, statusRevision: projectRevision, updatedAt }
    const event = outlineSaved(project, id())
    await persistence.save({ previousProject, project, outline, event })
    return { project, outline }
  }
}

/** The history's entry for an outline, whoever wrote it. */
export const outlineSaved = (project: ProjectSnapshot, id: string) =>
  workEvent(project, "outline.saved", { projectRevision: project.statusRevision, pageCount: project.pageCount }, { id })
