import type { NativeFillSourceRole } from "@vantelo/contracts/nativeFill"
import type { ProjectDemand, SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import { StaleRevision } from "../../storage/StaleRevision.ts"
import type { DazUrezidNativeFillAdapter } from "../native-edit/DazUrezidNativeFillAdapter.ts"
import { UnusableDeck } from "../native-edit/NativeEditAdapter.ts"
import type { ProjectSources } from "../ProjectSources.ts"
import { UnfitDeck } from "../UnfitDeck.ts"

export interface NativeFillImport extends SeenProject {
  /** Absolute, in the order in which the user picked them. */
  readonly sourcePaths: readonly string[]
}

/** Opens a deck before it is taken. */
type Runtime = Pick<DazUrezidNativeFillAdapter, "analyzeNativeFill">

const importing: ProjectDemand = {
  workflowType: "fill-native-pptx",
  isReady: ({ status }) => status === "CREATED" || status === "IMPORTING",
  complaint: "Native fill source import requires an importing Project",
}

const deckRole: NativeFillSourceRole = "native-design-source-deck"
const materialRole: NativeFillSourceRole = "content-material"

/** The deck that is filled, and the documents with what it shall say. They are settled when the planning begins. */
export class NativeFillSourceService {
  readonly #sources: ProjectSources
  readonly #runtime: Runtime

  constructor(sources: ProjectSources, runtime: Runtime) {
    this.#sources = sources
    this.#runtime = runtime
  }

  /**
   * Takes the place of an earlier deck. One that is damaged, locked or too long is refused now: later its user couldn't
   * take another.
   */
  async importDesignSource({ sourcePaths: paths, ...seen }: NativeFillImport) {
    if (paths.length !== 1) throw new Error("Exactly one native design source PPTX is required")
    return this.#sources.change(seen, importing, async (found) => {
      const { project, sources } = found
      const replaced = sources.filter(({ primary }) => primary)
      return this.#sources.take(found, {
        ...{ paths, kinds: ["PPTX"], isPrimary: true, role: deckRole, replaced },
        inspect: ({ relativePath: sourceRelativePath }) =>
          this.#runtime.analyzeNativeFill({ project, sourceRelativePath }).catch((failure: Error) => {
            const { cause } = failure
            throw cause instanceof UnusableDeck ? UnfitDeck.unreadable(cause.message, { cause: failure }) : failure
          }),
      })
    })
  }

  importContentMaterials({ sourcePaths: paths, ...seen }: NativeFillImport) {
    return this.#sources.change(seen, importing, async (found) => {
      if (!found.sources.some(({ primary }) => primary)) {
        throw new Error("Import the native design source before content materials")
      }
      const kinds = ["PDF", "DOCX", "MARKDOWN", "TEXT"] as const
      return this.#sources.take(found, { paths, kinds, isPrimary: false, role: materialRole })
    })
  }

  /** Takes a document out again. */
  remove({ sourceId, ...seen }: SeenProject & { readonly sourceId: string }) {
    return this.#sources.change(seen, importing, async ({ project, sources }) => {
      const source = sources.find(({ id, primary }) => id === sourceId && !primary)
      if (!source) throw new StaleRevision("Native fill material is stale: it has been removed")
      return this.#sources.remove(project, source)
    })
  }
}
