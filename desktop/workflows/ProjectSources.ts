import { randomUUID } from "node:crypto"
import { basename } from "node:path"
import type { ProjectSnapshot, ProjectStatus } from "@vantelo/contracts/project"
import {
  MOST_STANDARD_SOURCES,
  type ProjectSourceRecord,
  sourceKindFor,
  type StandardSourceKind,
} from "@vantelo/contracts/projectSource"
import { moveProject } from "../lifecycle/project/moveProject.ts"
import { workEvent } from "../lifecycle/project/projectEvents.ts"
import { type ProjectDemand, requireSeenProject, type SeenProject } from "../lifecycle/project/requireSeenProject.ts"
import type { ProjectWork } from "../lifecycle/workflow/ProjectWork.ts"
import type { ImportedSource, LocalProjectFileStore } from "../storage/LocalProjectFileStore.ts"
import type { LocalStandardSourcePersistence } from "../storage/sources/LocalStandardSourcePersistence.ts"

export interface ProjectSourcesOptions {
  readonly persistence: Pick<LocalStandardSourcePersistence, "loadProject" | "list" | "saveImports">
  readonly files: Pick<LocalProjectFileStore, "importSource" | "removeImportedSource">
  readonly work: ProjectWork
  readonly now?: () => string
}

export interface ProjectWithSources {
  readonly project: ProjectSnapshot
  /** Without those that its user has removed or replaced. */
  readonly sources: readonly ProjectSourceRecord[]
}

/** Which files are taken, and what they are to their project. */
export interface SourceImport {
  readonly paths: readonly string[]
  readonly kinds: readonly StandardSourceKind[]
  /** Whether the first is what the deck is made from, before all others. */
  readonly isPrimary: boolean
  readonly closedCorpus?: boolean
  /** As the project's history calls them. */
  readonly role?: string
  /** Those whose place they take. */
  readonly replaced?: readonly ProjectSourceRecord[]
  /** Fails where the copy of a file is of no use. */
  readonly inspect?: ((copy: ImportedSource) => Promise<unknown>) | undefined
}

/** From these a project's first file leads on. */
const waiting: ReadonlySet<ProjectStatus> = new Set(["CREATED", "FAILED"])

/** Takes the user's files into a project, and out again: the same way in every workflow. */
export class ProjectSources {
  readonly #options: ProjectSourcesOptions

  constructor(options: ProjectSourcesOptions) {
    this.#options = options
  }

  /** Whoever changes the files of a project does it in here, where nobody else does. */
  change<Result>(
    seen: SeenProject,
    demand: ProjectDemand,
    act: (found: ProjectWithSources) => Promise<Result>,
  ): Promise<Result> {
    const { work, persistence } = this.#options
    return work.alone(seen.projectId, "changing", async () => {
      const project = requireSeenProject(await persistence.loadProject(seen.projectId), seen, demand)
      const sources = await persistence.list(project.id)
      return act({ project, sources: sources.filter(({ enabled }) => enabled) })
    })
  }

  /** All of the files or none. */
  async take({ project, sources }: ProjectWithSources, wanted: SourceImport) {
    const { paths, kinds, replaced = [], inspect } = wanted
    if (paths.length === 0) throw new Error("At least one source path is required")
    requireKinds(paths, kinds)
    if (sources.length - replaced.length + paths.length > MOST_STANDARD_SOURCES) {
      throw new Error(`A project takes at most ${MOST_STANDARD_SOURCES} sources`)
    }
    const copies: ImportedSource[] = []
    try {
      for (const path of paths) copies.push(await this.#options.files.importSource(project.id, path))
      // A link may bear another name than the file to which it leads.
      requireKinds(
        copies.map(({ name }) => name),
        kinds,
      )
      for (const copy of copies) await inspect?.(copy)
      return await this.#record(project, copies, wanted)
    } catch (failure) {
      return this.#takeBack(project.id, copies, failure)
    }
  }

  /** Its file stays with the project. */
  async remove(previousProject: ProjectSnapshot, source: ProjectSourceRecord) {
    const at = this.#now()
    const project = { ...previousProject, updatedAt: at }
    const replacedSources = [withoutUse(source, at)]
    const events = [workEvent(project, "source.removed", { sourceId: source.id })]
    await this.#options.persistence.saveImports({ previousProject, project, sources: [], replacedSources, events })
    return { projectRevision: project.statusRevision }
  }

  async #record(
    previousProject: ProjectSnapshot,
    copies: readonly ImportedSource[],
    { isPrimary, closedCorpus = false, role, replaced = [] }: SourceImport,
  ) {
    const at = this.#now()
    const way = waiting.has(previousProject.status) ? (["IMPORTING"] as const) : []
    const moved = moveProject({ ...previousProject, updatedAt: at }, way, { at, id: randomUUID })
    const { project } = moved
    // Files of one import are listed by their ids, and shall stand as their user has picked them.
    const ids = copies.map(() => randomUUID()).toSorted()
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
      primary: isPrimary && index === 0,
      closedCorpus,
      createdAt: at,
      updatedAt: at,
    }))
    const imports = sources.map(({ id: sourceId, kind, size }) =>
      workEvent(project, "source.imported", { sourceId, kind, size, ...(role && { role }) }),
    )
    await this.#options.persistence.saveImports({
      previousProject,
      project,
      sources,
      replacedSources: replaced.map((source) => withoutUse(source, at)),
      events: [...moved.events, ...imports],
    })
    return { projectRevision: project.statusRevision, importedCount: sources.length }
  }

  async #takeBack(projectId: string, copies: readonly ImportedSource[], failure: unknown): Promise<never> {
    const { files } = this.#options
    const removals = copies.map(({ relativePath }) => files.removeImportedSource(projectId, relativePath))
    const failures = (await Promise.allSettled(removals)).flatMap((removal) =>
      removal.status === "rejected" ? [removal.reason as unknown] : [],
    )
    if (failures.length === 0) throw failure
    const message = "Source import failed and copied files could not be fully removed"
    throw new AggregateError([failure, ...failures], message)
  }

  #now(): string {
    return this.#options.now?.() ?? new Date().toISOString()
  }
}

const withoutUse = (source: ProjectSourceRecord, updatedAt: string): ProjectSourceRecord => ({
  ...source,
  status: "DISABLED",
  enabled: false,
  primary: false,
  updatedAt,
})

const requireKinds = (paths: readonly string[], kinds: readonly StandardSourceKind[]) => {
  const strange = paths.find((path) => !kinds.includes(sourceKindFor(path)))
  if (strange === undefined) return
  throw new Error(`Unsupported source type "${basename(strange)}": only ${kinds.join(", ")} can be imported`)
}
