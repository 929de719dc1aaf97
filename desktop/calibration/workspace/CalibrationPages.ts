import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { editableSlideDocumentSchema } from "@vantelo/contracts/slideEditing"
import { sha256 } from "../../files/sha256.ts"
import type { LocalCalibrationContentStore } from "../stores/LocalCalibrationContentStore.ts"
import type { SlideDraft } from "../stores/SlideDraft.ts"
import type { IndexedSlide, LoadedSlide } from "../svg-edit/LocalSlideEditingPersistence.ts"
import { inlineSvgProjectImages } from "../svg-edit/projectImages.ts"
import type { XmlSvgEditTransformer } from "../svg-edit/XmlSvgEditTransformer.ts"
import type { CalibrationSourcePage } from "./CalibrationSource.ts"

/** What the record of a page can hold. */
const longestPreview = 14_000_000

interface Look {
  readonly previewUrl: string | undefined
  readonly inspected: ReturnType<XmlSvgEditTransformer["inspect"]> | undefined
}

/** The page as one picture, if it isn't too large for the record. */
export const pagePreview = async (projectRoot: string, svg: string): Promise<string | undefined> => {
  const inlined = await inlineSvgProjectImages({ projectRoot, svg })
  const url = `data:image/svg+xml;base64,${Buffer.from(inlined).toString("base64")}`
  return url.length > longestPreview ? undefined : url
}

export interface DeckSlide extends IndexedSlide {
  readonly loaded: LoadedSlide
}

/** The pages of a deck as they are with their drafts. A page that hasn't changed isn't looked at again. */
export class CalibrationPages {
  readonly #content: LocalCalibrationContentStore
  readonly #transformer: XmlSvgEditTransformer
  /** The looks of one deck: whoever opens another one is done with this. */
  #looks: { readonly projectId: string; readonly byDigest: Map<string, Promise<Look>> } | undefined

  constructor(content: LocalCalibrationContentStore, transformer: XmlSvgEditTransformer) {
    this.#content = content
    this.#transformer = transformer
  }

  async describe(
    project: ProjectSnapshot,
    slides: readonly DeckSlide[],
    drafts: readonly SlideDraft[],
  ): Promise<readonly CalibrationSourcePage[]> {
    const known = this.#looks?.projectId === project.id ? this.#looks.byDigest : new Map<string, Promise<Look>>()
    const looks = new Map<string, Promise<Look>>()
    this.#looks = { projectId: project.id, byDigest: looks }
    return Promise.all(
      slides.map(async (deckSlide) => {
        const { slide, title, locked, loaded } = deckSlide
        const svg = await this.#visible(project, deckSlide, drafts)
        const digest = sha256(svg)
        const look = looks.get(digest) ?? known.get(digest) ?? this.#look(project.projectPath, svg)
        looks.set(digest, look)
        const { previewUrl, inspected } = await look
        const document = inspected && {
          projectId: project.id,
          slideId: slide.id,
          projectRevision: project.statusRevision,
          sourceDigest: loaded.sourceDigest,
          ...inspected,
        }
        return {
          id: slide.id,
          pageIndex: slide.pageIndex,
          title,
          previewUrl,
          contentDigest: loaded.sourceDigest,
          editableElementCount: inspected?.elements.length ?? 0,
          locked,
          // More elements than the record allows: such a page can still be changed by words.
          document: document && editableSlideDocumentSchema.safeParse(document).data,
        }
      }),
    )
  }

  async #visible({ projectPath }: ProjectSnapshot, { slide, loaded }: DeckSlide, drafts: readonly SlideDraft[]) {
    const draft = drafts.find(({ slideId }) => slideId === slide.id)
    return draft ? this.#content.readDraft(projectPath, slide.id, draft.draftDigest) : loaded.svg
  }

  async #look(projectRoot: string, svg: string): Promise<Look> {
    return { previewUrl: await pagePreview(projectRoot, svg), inspected: this.#inspect(svg) }
  }

  #inspect(svg: string): Look["inspected"] {
    try {
      return this.#transformer.inspect(svg)
    } catch {
      return undefined
    }
  }
}
