import { randomUUID } from "node:crypto"
import { extname } from "node:path"
import type { BeautifyContentLock } from "@vantelo/contracts/beautify"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { ProjectSourceRecord } from "@vantelo/contracts/projectSource"
import { hasNoRoom } from "../../files/hasNoRoom.ts"
import { moveProject } from "../../lifecycle/project/moveProject.ts"
import { workEvent } from "../../lifecycle/project/projectEvents.ts"
import { requireSeenProject, type SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import type { ImportedSource, LocalProjectFileStore } from "../../storage/LocalProjectFileStore.ts"
import type { LocalStandardSourcePersistence } from "../../storage/sources/LocalStandardSourcePersistence.ts"
import { awaitsDeck } from "./awaitsDeck.ts"
import { UnreadableDeck } from "./BeautifyIntakePythonRunner.ts"
import type { DazUrezidBeautifyAdapter } from "./DazUrezidBeautifyAdapter.ts"
import { requireRedrawable, UnfitDeck } from "./requireRedrawable.ts"

export interface SourceServiceOptions {
  readonly sources: Pick<LocalStandardSourcePersistence, "list" | "loadProject" | "saveImports">
  readonly files: Pick<LocalProjectFileStore, "importSource" | "removeImportedSource">
  /** Missing without the presentation runtime. Then the analysis says what is wrong with a deck. */
  readonly dazUrezid?: Pick<DazUrezidBeautifyAdapter, "inspectBeautifySource"> | undefined
  readonly now?: () => string
}

export interface SourceImportResult {
  readonly projectRevision: number
  readonly importedCount: 1
}

/** Brings the one deck into the project that shall get a new look. */
export class BeautifySourceService {
  readonly #options: SourceServiceOptions
  readonly #now: () => string

  constructor(options: SourceServiceOptions) {
    this.#options = options
    this.#now = options.now ?? (() => new Date().toISOString())
  }

  async list(projectId: string): Promise<readonly ProjectSourceRecord[]> {
    return this.#options.sources.list(projectId)
  }

  async importSource(seen: SeenProject & { readonly sourcePaths: readonly string[] }): Promise<SourceImportResult> {
    const [path, ...others] = seen.sourcePaths
    if (path === undefined || others.length > 0) throw new Error("Beautify requires exactly one source PPTX")
    if (extname(path).toLowerCase() !== ".pptx") throw new Error("Beautify source must be a PPTX")
    const { sources, files } = this.#options
    const previous = requireSeenProject(await sources.loadProject(seen.projectId), seen, {
      workflowType: "beautify-pptx",
      isReady: awaitsDeck,
      complaint: "Beautify source import requires an importing Beautify Project",
    })
    const copy = await files.importSource(previous.id, path)
    try {
      await this.#inspect(previous, copy)
      const project = await this.#record(previous, copy)
      return { projectRevision: project.statusRevision, importedCount: 1 }
    } catch (failure) {
      await files.removeImportedSource(previous.id, copy.relativePath).catch((second: unknown) => {
        const message = "Beautify import failed and its Project copy could not be removed"
        throw new AggregateError([failure, second], message)
      })
      throw failure
    }
  }

  /** A deck that can't be redrawn is refused at once, so that its user picks another. */
  async #inspect(project: ProjectSnapshot, { relativePath: sourceRelativePath }: ImportedSource): Promise<void> {
    const { dazUrezid } = this.#options
    if (!dazUrezid) return
    const lock = await dazUrezid.inspectBeautifySource({ project, sourceRelativePath }).catch(refusal(project))
    requireRedrawable(lock)
  }

  async #record(previousProject: ProjectSnapshot, copy: ImportedSource): Promise<ProjectSnapshot> {
    const at = this.#now()
    const replacedSources = (await this.list(previousProject.id))
      .filter(({ enabled }) => enabled)
      .map((source) => ({ ...source, enabled: false, primary: false, status: "DISABLED" as const, updatedAt: at }))
    const way = previousProject.status === "IMPORTING" ? [] : (["IMPORTING"] as const)
    const { project, events } = moveProject({ ...previousProject, updatedAt: at }, way, { at, id: randomUUID })
    const source = sourceRecord(project, copy, at)
    const imported = workEvent(project, {
      id: randomUUID(),
      eventType: "source.imported",
      stage: project.status,
      status: "completed",
      payload: { sourceId: source.id, kind: source.kind, role: "beautify-source-deck" },
      createdAt: at,
    })
    const change = { previousProject, project, events: [...events, imported] }
    await this.#options.sources.saveImports({ ...change, sources: [source], replacedSources })
    return project
  }
}

const sourceRecord = (
  { id: projectId }: ProjectSnapshot,
  { name, originalPath, relativePath, size }: ImportedSource,
  at: string,
): ProjectSourceRecord => ({
  id: randomUUID(),
  projectId,
  name,
  originalPath,
  projectPath: relativePath,
  kind: "PPTX",
  size,
  status: "IMPORTED",
  enabled: true,
  primary: true,
  closedCorpus: true,
  createdAt: at,
  updatedAt: at,
})

/** On a full disk no deck can be read, whatever it is like. */
const refusal =
  ({ projectPath }: ProjectSnapshot) =>
  async (failure: unknown): Promise<BeautifyContentLock> => {
    if (!(failure instanceof UnreadableDeck) || (await hasNoRoom(projectPath))) throw failure
    throw new UnfitDeck(failure.message)
  }
