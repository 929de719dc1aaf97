import type { NativeFillSourceRole } from "@vantelo/contracts/nativeFill"
import type { ProjectEvent, ProjectSnapshot } from "@vantelo/contracts/project"
import { type ProjectSourceRecord, sourceKindFor, type StandardSourceKind } from "@vantelo/contracts/projectSource"
import { moveProject } from "../../lifecycle/project/moveProject.ts"
import { workEvent } from "../../lifecycle/project/projectEvents.ts"
import { requireSeenProject, type SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import type { ImportedSource, LocalProjectFileStore } from "../../storage/LocalProjectFileStore.ts"
import type { LocalStandardSourcePersistence } from "../../storage/sources/LocalStandardSourcePersistence.ts"
import { StaleRevision } from "../../storage/StaleRevision.ts"
import type { DazUrezidNativeFillAdapter } from "../native-edit/DazUrezidNativeFillAdapter.ts"
import { UnusableDeck } from "../native-edit/NativeEditAdapter.ts"
import { PlanBlocked } from "../PlanBlocked.ts"

export interface NativeFillImport extends SeenProject {
  /** Absolute, in the order in which the user picked them. */
  readonly sourcePaths: readonly string[]
}

export interface NativeFillImportResult {
  readonly projectRevision: number
  readonly importedCount: number
}

export interface NativeFillRemoval extends SeenProject {
  readonly sourceId: string
}

export interface NativeFillSourceOptions {
  readonly sources: Pick<LocalStandardSourcePersistence, "loadProject" | "list" | "saveImports">
  readonly files: Pick<LocalProjectFileStore, "importSource" | "removeImportedSource">
  /** Opens a deck before it is taken. */
  readonly runtime: Pick<DazUrezidNativeFillAdapter, "analyzeNativeFill">
  readonly id: () => string
  readonly now?: () => string
}

/** The page shows no more files than these, the deck among them. */
const MOST_FILES = 500

const contentKinds: ReadonlySet<StandardSourceKind> = new Set(["PDF", "DOCX", "MARKDOWN", "TEXT"])

/** The deck that is filled, and the documents with what it shall say. They are settled when the planning begins. */
export class NativeFillSourceService {
  readonly #options: NativeFillSourceOptions
  readonly #now: () => string

  constructor(options: NativeFillSourceOptions) {
    this.#options = options
    this.#now = options.now ?? (() => new Date().toISOString())
  }

  async list(projectId: string): Promise<readonly ProjectSourceRecord[]> {
    if (projectId.trim() === "") throw new Error("Project ID is required")
    return this.#options.sources.list(projectId)
  }

  /** Takes the place of an earlier deck. */
  async importDesignSource(command: NativeFillImport): Promise<NativeFillImportResult> {
    const [path, ...others] = command.sourcePaths
    if (path === undefined || others.length > 0) {
      throw new Error("Exactly one native design source PPTX is required")
    }
    const { project, sources } = await this.#open(command)
    if (sourceKindFor(path) !== "PPTX") throw new Error("Native design source must be a PPTX")
    const replaced = sources.filter(({ enabled, primary }) => enabled && primary)
    return this.#import(project, command, "native-design-source-deck", replaced)
  }

  async importContentMaterials(command: NativeFillImport): Promise<NativeFillImportResult> {
    if (command.sourcePaths.length === 0) throw new Error("At least one content material is required")
    const { project, sources } = await this.#open(command)
    if (!sources.some(({ enabled, primary, kind }) => enabled && primary && kind === "PPTX")) {
      throw new Error("Import the native design source before content materials")
    }
    const wrong = command.sourcePaths.find((path) => !contentKinds.has(sourceKindFor(path)))
    if (wrong !== undefined) throw new Error(`Unsupported content material: ${wrong.split(/[/\\]/).at(-1)}`)
    const count = sources.filter(({ enabled }) => enabled).length + command.sourcePaths.length
    if (count > MOST_FILES) throw new Error(`Native fill takes ${MOST_FILES} files at most, not ${count}`)
    return this.#import(project, command, "content-material", [])
  }

  /** Takes a document out again. Its file stays with the project. */
  async remove(command: NativeFillRemoval): Promise<void> {
    const { project: previousProject, sources } = await this.#open(command)
    const source = sources.find(({ id, enabled, primary }) => id === command.sourceId && enabled && !primary)
    if (!source) throw new StaleRevision("Native fill material is stale: it has been removed")
    const updatedAt = this.#now()
    const removed = { stage: previousProject.status, status: "completed", payload: { sourceId: source.id } }
    const event = { id: this.#options.id(), eventType: "source.removed", createdAt: updatedAt, ...removed }
    await this.#options.sources.saveImports({
      previousProject,
      project: { ...previousProject, updatedAt },
      sources: [],
      replacedSources: [withoutUse(source, updatedAt)],
      events: [workEvent(previousProject, event)],
    })
  }

  async #open(seen: SeenProject) {
    const project = requireSeenProject(await this.#options.sources.loadProject(seen.projectId), seen, {
      workflowType: "fill-native-pptx",
      isReady: ({ status }) => status === "CREATED" || status === "IMPORTING",
      complaint: "Native fill source import requires an importing Project",
    })
    return { project, sources: await this.list(project.id) }
  }

  async #import(
    previousProject: ProjectSnapshot,
    { sourcePaths }: NativeFillImport,
    role: NativeFillSourceRole,
    replaced: readonly ProjectSourceRecord[],
  ): Promise<NativeFillImportResult> {
    const copies: ImportedSource[] = []
    try {
      for (const path of sourcePaths) copies.push(await this.#options.files.importSource(previousProject.id, path))
      if (role === "native-design-source-deck") await this.#requireUsable(previousProject, copies)
      const at = this.#now()
      const { id } = this.#options
      const { project, events } =
        previousProject.status === "CREATED"
          ? moveProject(previousProject, ["IMPORTING"], { at, id })
          : { project: { ...previousProject, updatedAt: at }, events: [] }
      const sources = copies.map((copy) => this.#record(project, copy, role, at))
      await this.#options.sources.saveImports({
        ...{ previousProject, project, sources },
        replacedSources: replaced.map((source) => withoutUse(source, at)),
        events: [...events, ...sources.map((source) => this.#importEvent(project, source, role))],
      })
      return { projectRevision: project.statusRevision, importedCount: sources.length }
    } catch (failure) {
      return this.#takeBack(previousProject.id, copies, failure)
    }
  }

  /** A deck that is damaged, locked or too long is refused now: later its user couldn't take another. */
  async #requireUsable(project: ProjectSnapshot, copies: readonly ImportedSource[]): Promise<void> {
    for (const { relativePath: sourceRelativePath } of copies) {
      await this.#options.runtime.analyzeNativeFill({ project, sourceRelativePath }).catch((failure: Error) => {
        const { cause } = failure
        throw cause instanceof UnusableDeck ? new PlanBlocked(cause.message, { cause: failure }) : failure
      })
    }
  }

  #record(
    { id: projectId }: ProjectSnapshot,
    { name, originalPath, relativePath: projectPath, size }: ImportedSource,
    role: NativeFillSourceRole,
    at: string,
  ): ProjectSourceRecord {
    return {
      id: this.#options.id(),
      ...{ projectId, name, originalPath, projectPath, size },
      kind: sourceKindFor(name),
      status: "IMPORTED",
      enabled: true,
      primary: role === "native-design-source-deck",
      closedCorpus: false,
      ...{ createdAt: at, updatedAt: at },
    }
  }

  #importEvent(project: ProjectSnapshot, source: ProjectSourceRecord, role: NativeFillSourceRole): ProjectEvent {
    const { id: sourceId, kind, size, createdAt } = source
    const payload = { sourceId, role, kind, size }
    const imported = { eventType: "source.imported", stage: project.status, status: "completed", payload }
    return workEvent(project, { id: this.#options.id(), ...imported, createdAt })
  }

  async #takeBack(projectId: string, copies: readonly ImportedSource[], failure: unknown): Promise<never> {
    const removals = await Promise.allSettled(
      copies.map(({ relativePath }) => this.#options.files.removeImportedSource(projectId, relativePath)),
    )
    const failures: unknown[] = removals.flatMap((removal) => (removal.status === "rejected" ? [removal.reason] : []))
    if (failures.length === 0) throw failure
    throw new AggregateError([failure, ...failures], "Native fill import cleanup failed")
  }
}

const withoutUse = (source: ProjectSourceRecord, updatedAt: string): ProjectSourceRecord => ({
  ...source,
  status: "DISABLED",
  enabled: false,
  primary: false,
  updatedAt,
})
