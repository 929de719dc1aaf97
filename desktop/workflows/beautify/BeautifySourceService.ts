import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { hasNoRoom } from "../../files/hasNoRoom.ts"
import type { ProjectDemand, SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import type { ProjectSources } from "../ProjectSources.ts"
import { UnfitDeck } from "../UnfitDeck.ts"
import { awaitsDeck } from "./awaitsDeck.ts"
import { UnreadableDeck } from "./BeautifyIntakePythonRunner.ts"
import type { DazUrezidBeautifyAdapter } from "./DazUrezidBeautifyAdapter.ts"
import { requireRedrawable } from "./requireRedrawable.ts"

/** Missing without the presentation runtime. Then the analysis says what is wrong with a deck. */
type Runtime = Pick<DazUrezidBeautifyAdapter, "inspectBeautifySource"> | undefined

const importing: ProjectDemand = {
  workflowType: "beautify-pptx",
  isReady: awaitsDeck,
  complaint: "Beautify source import requires an importing Beautify Project",
}

/** Brings the one deck into the project that shall get a new look. */
export class BeautifySourceService {
  readonly #sources: ProjectSources
  readonly #runtime: Runtime

  constructor(sources: ProjectSources, runtime: Runtime) {
    this.#sources = sources
    this.#runtime = runtime
  }

  async importSource({ sourcePaths: paths, ...seen }: SeenProject & { readonly sourcePaths: readonly string[] }) {
    if (paths.length !== 1) throw new Error("Beautify requires exactly one source PPTX")
    return this.#sources.change(seen, importing, (found) =>
      this.#sources.take(found, {
        ...{ paths, kinds: ["PPTX"], isPrimary: true, closedCorpus: true, role: "beautify-source-deck" },
        replaced: found.sources,
        inspect: ({ relativePath }) => this.#inspect(found.project, relativePath),
      }),
    )
  }

  /** A deck that can't be redrawn is refused at once, so that its user picks another. */
  async #inspect(project: ProjectSnapshot, sourceRelativePath: string): Promise<void> {
    if (!this.#runtime) return
    const read = this.#runtime.inspectBeautifySource({ project, sourceRelativePath })
    const lock = await read.catch(async (failure: unknown) => {
      // On a full disk no deck can be read, whatever it is like.
      if (!(failure instanceof UnreadableDeck) || (await hasNoRoom(project.projectPath))) throw failure
      throw UnfitDeck.unreadable(failure.message)
    })
    requireRedrawable(lock)
  }
}
