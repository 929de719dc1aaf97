/*
 * Carries projects through their life on the desktop: creation, opening, change of page and
 * deletion. The repository holds the rows, the file store writes the project folders, and a
 * separate workspace state remembers the active project, the page of each project and the recent
 * ones. Methods that open a project check it first, then store the page, then return a context
 * with the project and that page. Deletion only marks a project, so reads by id can still meet a
 * deleted one and callers have to check for it.
 */
import { randomUUID } from "node:crypto"
import { existsSync } from "node:fs"
import { rm } from "node:fs/promises"
import { join } from "node:path"
import type { ProjectSnapshot, WorkflowType } from "@vantelo/contracts/project"
import {
  type VanteloProjectCreateInput,
  vanteloProjectCreateInputSchema,
  type VanteloProjectSummary,
} from "@vantelo/contracts/projectChannels"
import { isVanteloWorkspaceAvailable, type VanteloProjectWorkspaceView } from "@vantelo/contracts/workspaceView"
import { requireAbsolute } from "../../files/paths.ts"
import type { LocalProjectFileStore } from "../../storage/LocalProjectFileStore.ts"
import type { SqliteProjectRepository } from "../../storage/SqliteProjectRepository.ts"
import { VanteloWorkspaceNotAvailableError } from "../../lifecycle/project/ProjectErrors.ts"
import { presentProject } from "../../lifecycle/project/requireActiveProject.ts"
import { newProject } from "./newProject.ts"
import { RecentWorkspaces, recentOf, type WorkspaceStateStore } from "./RecentWorkspaces.ts"
import { resolveTemplate, type TemplateLookup } from "./resolveTemplate.ts"
import { snapshotTemplateWorkspace } from "./snapshotTemplateWorkspace.ts"

export interface ProjectServiceOptions {
  readonly repository: SqliteProjectRepository
  readonly files: Pick<LocalProjectFileStore, "createProject" | "writeProjectSnapshot">
  readonly projectsRoot: string
  readonly workspaceState: WorkspaceStateStore
  /** The version of the presentation runtime that new projects stay with. */
  readonly dazUrezidVersion: string
  readonly templates?: TemplateLookup | undefined
  /** Whether calibration can take a project's slides, whatever its status tells. */
  readonly hasFinishedSlides?: ((project: ProjectSnapshot) => Promise<boolean>) | undefined
  /** Tells of each project whether it goes on without its user. */
  readonly whoGoesOn?: (() => Promise<(projectId: string) => boolean>) | undefined
  /** Ends whatever works on a project, before the project goes. */
  readonly stopWork?: ((project: ProjectSnapshot) => Promise<void>) | undefined
  readonly onWorkspaceStateError?: ((error: unknown) => void) | undefined
  /**
   * The id also becomes the name of the project's folder.
   */
  readonly createId?: (() => string) | undefined
  readonly now?: (() => string) | undefined
}

/** A project and the page of it that is open. */
export interface ProjectContext {
  readonly project: ProjectSnapshot
  readonly workspace: VanteloProjectWorkspaceView
  /**
   * Present only when true.
   */
  readonly hasFinishedSlides?: boolean
}

/**
 * `isAtWork` is missing, not false, when the service has no `whoGoesOn`.
 */
type ListedProject = ProjectSnapshot & Pick<VanteloProjectSummary, "isAtWork">

/**
 * The first page of a new project, and the one to fall back on. These pages are used without a
 * check, so each must be available to its workflow.
 */
const defaultViews: Readonly<Record<WorkflowType, VanteloProjectWorkspaceView>> = {
  "generate-pptx": "standard-workflow",
  "quick-generate": "quick-generate",
  "fill-native-pptx": "native-fill",
  "beautify-pptx": "beautify",
  "create-template": "calibration",
}

/**
 * A page that is missing or doesn't belong to the workflow gives way to the default: "beautify"
 * stored for a "quick-generate" project becomes "quick-generate".
 */
const availableWorkspace = (workflowType: WorkflowType, view: VanteloProjectWorkspaceView | undefined) =>
  view && isVanteloWorkspaceAvailable(workflowType, view) ? view : defaultViews[workflowType]

/** Makes, opens and deletes projects, and remembers which ones the user works on. */
export class VanteloDesktopProjectService {
  readonly #options: ProjectServiceOptions
  readonly #projectsRoot: string
  readonly #recent: RecentWorkspaces

  constructor(options: ProjectServiceOptions) {
    this.#options = options
    this.#projectsRoot = requireAbsolute("Projects root", options.projectsRoot)
    this.#recent = new RecentWorkspaces(options.workspaceState, options.onWorkspaceStateError ?? (() => {}))
  }

  /** The latest change first. */
  async list(): Promise<readonly ListedProject[]> {
    const { repository, whoGoesOn } = this.#options
    // `whoGoesOn` is asked once for the whole list, and the function it resolves to then answers
    // for each project without waiting.
    const [projects, goesOn] = await Promise.all([repository.list(), whoGoesOn?.()])
    return goesOn ? projects.map((project) => ({ ...project, isAtWork: goesOn(project.id) })) : projects
  }

  async listRecentProjects(): Promise<readonly ListedProject[]> {
    return recentOf(await this.list(), this.#recent.read())
  }

  /** Finds deleted projects too. */
  get(projectId: string): Promise<ProjectSnapshot | undefined> {
    return this.#options.repository.findById(projectId)
  }

  async create(input: VanteloProjectCreateInput): Promise<ProjectContext> {
    const { template: selection, ...chosen } = vanteloProjectCreateInputSchema.parse(input)
    const { repository, files, dazUrezidVersion, templates } = this.#options
    // Comes before anything is written, so a template that can't be used leaves nothing to clean
    // up.
    const template = await resolveTemplate(selection, dazUrezidVersion, templates)
    const id = this.#options.createId?.() ?? randomUUID()
    const fields = {
      ...chosen,
      id,
      projectPath: join(this.#projectsRoot, id),
      canvasFormat: template?.canvasFormat ?? "ppt169",
      dazUrezidVersion,
    }
    const project = newProject(template ? { ...fields, template: template.binding } : fields, this.#now())
    // Must stay outside the `try`: if the folder already belongs to another project this fails,
    // and the cleanup below would delete that project's files.
    await files.createProject(project)
    try {
      // Needs the folder made above, since the copy goes into its `templates/cache`.
      if (template) await snapshotTemplateWorkspace(project.projectPath, template.workspace)
      // The row comes last, so a project is listed only once its folder and template are complete.
      await repository.save(project)
    } catch (failure) {
      // `force` keeps a folder that is already gone from hiding the real failure.
      await rm(project.projectPath, { recursive: true, force: true })
      throw failure
    }
    return this.#enter(project, defaultViews[project.workflowType])
  }

  async open(projectId: string): Promise<ProjectContext> {
    const project = await this.#requireProject(projectId)
    return this.#enter(project, availableWorkspace(project.workflowType, this.#recent.read().workspaces[projectId]))
  }

  async setWorkspace(projectId: string, workspace: VanteloProjectWorkspaceView): Promise<ProjectContext> {
    const project = await this.#requireProject(projectId)
    if (!isVanteloWorkspaceAvailable(project.workflowType, workspace)) throw new VanteloWorkspaceNotAvailableError()
    return this.#enter(project, workspace)
  }

  /** The project that was open last, unless the user has left it. */
  async recent(): Promise<ProjectContext | null> {
    const { activeProjectId, workspaces } = this.#recent.read()
    if (activeProjectId === null) return null
    const project = await this.get(activeProjectId)
    // The state can still name a project that has since been deleted or has no row. Leaving it
    // here spares later calls the same search.
    if (!project || project.deletedAt !== undefined) {
      this.#recent.leave()
      return null
    }
    const stored = workspaces[activeProjectId]
    const workspace = availableWorkspace(project.workflowType, stored)
    // Writes the state only when the page had to be replaced. Otherwise asking for the recent
    // project changes nothing.
    return workspace === stored ? this.#contextOf(project, workspace) : this.#enter(project, workspace)
  }

  async removeRecentProject(projectId: string): Promise<void> {
    await this.#requireProject(projectId)
    this.#recent.dismiss(projectId)
  }

  /** For good, though folder and row stay. */
  async deleteProject(projectId: string): Promise<void> {
    // Without `stopWork` the optional call skips its argument as well, so a missing project is
    // then noticed only by the next step.
    await this.#options.stopWork?.(await this.#requireProject(projectId))
    // Stopping has changed it.
    await this.#markDeleted(await this.#requireProject(projectId))
    // Comes last, so a project whose deletion failed is still remembered.
    this.#recent.forget(projectId)
  }

  leaveWorkspace(): void {
    this.#recent.leave()
  }

  async #markDeleted(project: ProjectSnapshot): Promise<void> {
    const { repository, files } = this.#options
    const time = this.#now()
    const deleted = { ...project, updatedAt: time, deletedAt: time }
    // Row first, then file. If the file fails, either the folder is gone and the deletion stands,
    // or the row is put back below.
    await repository.save(deleted)
    try {
      await files.writeProjectSnapshot(deleted)
    } catch (failure) {
      // Somebody has removed it already: there is nothing left that could say otherwise.
      if (!existsSync(project.projectPath)) return
      // Saves the project as it was before the mark, old change time included, so that row and
      // file agree again.
      await repository.save(project)
      throw failure
    }
  }

  async #requireProject(projectId: string): Promise<ProjectSnapshot> {
    return presentProject(await this.get(projectId))
  }

  #enter(project: ProjectSnapshot, workspace: VanteloProjectWorkspaceView): Promise<ProjectContext> {
    // Stored before the slides are looked up, so the page is remembered however that turns out.
    this.#recent.enter(project.id, workspace)
    return this.#contextOf(project, workspace)
  }

  async #contextOf(project: ProjectSnapshot, workspace: VanteloProjectWorkspaceView): Promise<ProjectContext> {
    // Where its runs can't be read, the page that shows them says so.
    const hasFinishedSlides = await this.#options.hasFinishedSlides?.(project).catch(() => false)
    // Spreading `false` or `undefined` adds no property.
    return { project, workspace, ...(hasFinishedSlides && { hasFinishedSlides }) }
  }

  #now(): string {
    return this.#options.now?.() ?? new Date().toISOString()
  }
}
