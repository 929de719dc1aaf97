/*
 * Adds documents to a standard project and removes them again. Both go through
 * ProjectSources.change with the caller's view of the project and the same demand on its state,
 * and the callback then decides what to do with the sources found.
 */
import type { ProjectDemand, SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import type { ProjectSources } from "../ProjectSources.ts"
import { acceptsDocuments, readableKinds } from "./standardProject.ts"

const importing: ProjectDemand = {
  workflowType: "generate-pptx",
  isReady: ({ status }) => acceptsDocuments(status),
  complaint: "Source import requires an importing standard Project",
}

/** The documents that a deck is made from. */
export class StandardSourceService {
  readonly #sources: ProjectSources

  constructor(sources: ProjectSources) {
    this.#sources = sources
  }

  import({ sourcePaths: paths, ...seen }: SeenProject & { readonly sourcePaths: readonly string[] }) {
    return this.#sources.change(seen, importing, async (found) => {
      // When no source is primary yet, this import is asked to provide one. Otherwise the existing
      // primary keeps its place.
      const isPrimary = !found.sources.some(({ primary }) => primary)
      return this.#sources.take(found, { paths, kinds: readableKinds, isPrimary })
    })
  }

  /** For documents that nobody has read, or that nobody can. */
  remove({ sourceId, ...seen }: SeenProject & { readonly sourceId: string }) {
    return this.#sources.change(seen, importing, async ({ project, sources }) => {
      const source = sources.find(({ id }) => id === sourceId)
      // The optional chaining lets an unknown id fall through to the same error as a source in
      // another state, such as PARSING.
      if (source?.status === "IMPORTED" || source?.status === "FAILED") return this.#sources.remove(project, source)
      throw new Error("Only an imported source in this Project can be removed")
    })
  }
}
