import type { ProjectEvent, ProjectSnapshot } from "@vantelo/contracts/project"
import { MOST_STANDARD_SOURCES, type ProjectSourceRecord, sourceKindFor } from "@vantelo/contracts/projectSource"
import { moveProject } from "../../lifecycle/project/moveProject.ts"
import { workEvent } from "../../lifecycle/project/projectEvents.ts"
import { requireSeenProject, type SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import type { ProjectWork } from "../../lifecycle/workflow/ProjectWork.ts"
import type { ImportedSource, LocalProjectFileStore } from "../../storage/LocalProjectFileStore.ts"
import type { LocalStandardSourcePersistence } from "../../storage/sources/LocalStandardSourcePersistence.ts"
import { acceptsDocuments, isReadableKind } from "./standardProject.ts"

export interface StandardSourceOptions {
  readonly persistence: Pick<LocalStandardSourcePersistence, "loadProject" | "list" | "saveImports">
  readonly files: Pick<LocalProjectFileStore, "importSource" | "removeImportedSource">
  readonly id: () => string
  readonly now?: () => string
  readonly work: ProjectWork
}

interface LoadedProject {
  readonly project: ProjectSnapshot
  readonly sources: readonly ProjectSourceRecord[]
}

const statusesWithDocuments: readonly string[] = ["CREATED", "IMPORTING", "ANALYZING"]

/** Copies the documents that a deck is made from into its project, and leaves them out again. */
export class StandardSourceService {
  readonly #options: StandardSourceOptions

  constructor(options: StandardSourceOptions) {
    this.#options = options
  }

  list(projectId: string): Promise<readonly ProjectSourceRecord[]> {
    return this.#options.persistence.list(projectId)
  }

  /** All of the files or none. */
  async import({ sourcePaths, ...seen }: SeenProject & { readonly sourcePaths: readonly string[] }) {
    if (sourcePaths.length === 0) throw new Error("At least one source path is required")
    return this.#options.work.alone(seen.projectId, "changing", async () => {
      const loaded = await this.#load(seen)
      if (!acceptsDocuments(loaded.project.status, loaded.sources)) throw new Error(wrongState)
      requireReadable(sourcePaths)
      const count = loaded.sources.filter(({ enabled }) => enabled).length + sourcePaths.length
      if (count > MOST_STANDARD_SOURCES) throw new Error(`A project takes at most ${MOST_STANDARD_SOURCES} sources`)
      const copies: ImportedSource[] = []
      try {
        for (const path of sourcePaths) copies.push(await this.#options.files.importSource(seen.projectId, path))
        // A link may bear another name than the file to which it leads.
        requireReadable(copies.map(({ name }) => name))
        return await this.#record(loaded, copies)
      } catch (failure) {
        await this.#takeBack(seen.projectId, copies, failure)
        throw failure
      }
    })
  }

  /** For documents that nobody has read, or that nobody can. */
  async remove({ sourceId, ...seen }: SeenProject & { readonly sourceId: string }) {
    return this.#options.work.alone(seen.projectId, "changing", async () => {
      const { project: previousProject, sources } = await this.#load(seen)
      const source = sources.find(({ id }) => id === sourceId)
      if (!source?.enabled || (source.status !== "IMPORTED" && source.status !== "FAILED")) {
        throw new Error("Only an imported source in this Project can be removed")
      }
      const at = this.#now()
      const project = { ...previousProject, updatedAt: at }
      const removed: ProjectSourceRecord = {
        ...source,
        enabled: false,
        primary: false,
        status: "DISABLED",
        updatedAt: at,
      }
      const events = [this.#event(project, "source.removed", { sourceId }, at)]
      await this.#options.persistence.saveImports({
        previousProject,
        project,
        sources: [],
        replacedSources: [removed],
        events,
      })
      return { projectRevision: project.statusRevision }
    })
  }

  async #load(seen: SeenProject): Promise<LoadedProject> {
    const { persistence } = this.#options
    const project = requireSeenProject(await persistence.loadProject(seen.projectId), seen, {
      workflowType: "generate-pptx",
      isReady: ({ status }) => statusesWithDocuments.includes(status),
      complaint: wrongState,
    })
    return { project, sources: await persistence.list(project.id) }
  }

  async #record({ project: previousProject, sources: known }: LoadedProject, copies: readonly ImportedSource[]) {
    const at = this.#now()
    const { id } = this.#options
    const way = previousProject.status === "CREATED" ? (["IMPORTING"] as const) : []
    const { project, events } = moveProject({ ...previousProject, updatedAt: at }, way, { at, id })
    const hasPrimary = known.some(({ enabled, primary }) => enabled && primary)
    // Documents of one import are listed by their ids, and shall stand as their user has picked them.
    const ids = copies.map(() => id()).toSorted()
    const sources = copies.map(({ name, originalPath, relativePath, size }, index): ProjectSourceRecord => ({
      id: ids[index]!,
      projectId: project.id,
      name,
      originalPath,
      projectPath: relativePath,
      kind: sourceKindFor(name),
      size,
      status: "IMPORTED",
      enabled: true,
      primary: index === 0 && !hasPrimary,
      closedCorpus: false,
      createdAt: at,
      updatedAt: at,
    }))
    const imports = sources.map(({ id: sourceId, kind, size }) =>
      this.#event(project, "source.imported", { sourceId, kind, size }, at),
    )
    await this.#options.persistence.saveImports({
      previousProject,
      project,
      sources,
      events: [...events, ...imports],
    })
    return { projectRevision: project.statusRevision, importedCount: sources.length }
  }

  async #takeBack(projectId: string, copies: readonly ImportedSource[], failure: unknown): Promise<void> {
    const { files } = this.#options
    const removals = copies.map(({ relativePath }) => files.removeImportedSource(projectId, relativePath))
    const failures = (await Promise.allSettled(removals)).flatMap((removal) =>
      removal.status === "rejected" ? [removal.reason] : [],
    )
    if (failures.length === 0) return
    const message = "Source import failed and copied files could not be fully removed"
    throw new AggregateError([failure, ...failures], message)
  }

  #event(project: ProjectSnapshot, eventType: string, payload: ProjectEvent["payload"], createdAt: string) {
    const { id } = this.#options
    return workEvent(project, { id: id(), eventType, stage: project.status, status: "completed", payload, createdAt })
  }

  #now(): string {
    return this.#options.now?.() ?? new Date().toISOString()
  }
}

const wrongState = "Source import requires an importing standard Project"

const requireReadable = (paths: readonly string[]) => {
  const names = paths.map((path) => path.split(/[/\\]/).at(-1) ?? "")
  const strange = names.find((name) => !isReadableKind(sourceKindFor(name)))
  if (strange === undefined) return
  const allowed = "only PDF, DOCX, PPTX, XLSX/XLSM or Markdown files can be imported"
  throw new Error(`Unsupported source type "${strange}": ${allowed}`)
}
