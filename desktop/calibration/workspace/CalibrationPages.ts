import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { runsOffSlide } from "@vantelo/contracts/runsOffSlide"
import { type EditableSlideDocument, editableSlideDocumentSchema } from "@vantelo/contracts/slideEditing"
import { withAlikeFonts } from "../../runtime/svg/withAlikeFonts.ts"
import type { DraftText } from "../stores/SqliteCalibrationPersistence.ts"
import type { IndexedSlide, LoadedSlide } from "../svg-edit/LocalSlideEditingPersistence.ts"
import { forSlides, PreviewPictures } from "../svg-edit/PreviewPictures.ts"
import { inlineSvgProjectImages } from "../svg-edit/projectImages.ts"
import { withReadingOrder } from "../svg-edit/withReadingOrder.ts"
import type { XmlSvgEditTransformer } from "../svg-edit/XmlSvgEditTransformer.ts"
import type { CalibrationSourcePage } from "./CalibrationSource.ts"
import { Recollection } from "./Recollection.ts"
import { slideTitle } from "./slideTitle.ts"
import type { TextOverlaps } from "./TextOverlaps.ts"

/** What the record of a page can hold. */
const longestPreview = 14_000_000

export interface DeckSlide extends IndexedSlide {
  readonly loaded: LoadedSlide
}

/** After a pause of this length the pages beside the focused one are drawn: whoever turns to them finds them ready. */
const neighboursWait = 200

type PreviewSize = "slide" | "list"

type Inspection = ReturnType<XmlSvgEditTransformer["inspect"]> | undefined

/** The pages of a deck as they are with their drafts. A page that hasn't changed isn't looked at again. */
export class CalibrationPages {
  readonly #transformer: XmlSvgEditTransformer
  readonly #overlaps: TextOverlaps
  readonly #pictures: Readonly<Record<PreviewSize, PreviewPictures>>
  #neighbours: ReturnType<typeof setTimeout> | undefined
  readonly #previews = new Recollection<Promise<string | undefined>>()
  readonly #inspections = new Recollection<Inspection>()
  readonly #documents = new Recollection<EditableSlideDocument | undefined>()

  constructor(transformer: XmlSvgEditTransformer, small: PreviewPictures, overlaps: TextOverlaps) {
    this.#pictures = { slide: new PreviewPictures(forSlides), list: small }
    this.#transformer = transformer
    this.#overlaps = overlaps
  }

  /** Their pictures are drawn when somebody asks for them. */
  describe(
    project: ProjectSnapshot,
    slides: readonly DeckSlide[],
    drafts: readonly DraftText[],
  ): readonly CalibrationSourcePage[] {
    this.#inspections.turnOver()
    this.#documents.turnOver()
    const pages = slides.map((slide) => {
      const edited = drafts.find(({ draft }) => draft.slideId === slide.slide.id)
      return this.#describe(project, slide, edited)
    })
    const drawLarge = (index: number) => {
      const drawn = pages[index]!.drawLarge()
      void drawn.then(() => this.#drawSoon([pages[index + 1], pages[index - 1]]))
      return drawn
    }
    // Whoever only exports the deck asks for no pictures, and leaves those that there are.
    let isShown = false
    const shown = <Picture>(draw: () => Picture) => {
      if (!isShown) this.#previews.turnOver()
      isShown = true
      return draw()
    }
    return pages.map((page, index) => ({
      ...page,
      draw: () => shown(page.draw),
      drawLarge: () => shown(() => drawLarge(index)),
    }))
  }

  #drawSoon(neighbours: readonly (CalibrationSourcePage | undefined)[]) {
    clearTimeout(this.#neighbours)
    const draw = () => neighbours.forEach((page) => void page?.drawLarge())
    this.#neighbours = setTimeout(draw, neighboursWait).unref()
  }

  #describe(
    project: ProjectSnapshot,
    { slide, title, locked, loaded }: DeckSlide,
    edited: DraftText | undefined,
  ): CalibrationSourcePage {
    const svg = edited?.svg ?? loaded.svg
    const digest = edited?.draft.draftDigest ?? loaded.sourceDigest
    const inspected = this.#inspections.get(digest, () => this.#inspect(svg))
    const state = {
      projectId: project.id,
      slideId: slide.id,
      projectRevision: project.statusRevision,
      sourceDigest: loaded.sourceDigest,
    }
    return {
      id: slide.id,
      pageIndex: slide.pageIndex,
      title: title ?? (inspected && slideTitle(inspected)),
      draw: () => this.preview(project, digest, async () => svg),
      drawLarge: () => this.#preview("slide", project, digest, async () => svg),
      contentDigest: loaded.sourceDigest,
      editableElementCount: inspected?.elements.length ?? 0,
      locked,
      runsOff: inspected?.elements.some((element) => runsOffSlide(element, inspected.canvas)) ?? false,
      overlaps: this.#overlaps.look(project, slide.id, digest, svg),
      // More elements than the record allows: such a page can still be changed by words.
      document: inspected && this.#document(digest, { ...state, ...inspected }),
    }
  }

  #document(digest: string, document: EditableSlideDocument): EditableSlideDocument | undefined {
    const { slideId, projectRevision, sourceDigest } = document
    const key = [digest, slideId, projectRevision, sourceDigest].join(":")
    return this.#documents.get(key, () => editableSlideDocumentSchema.safeParse(document).data)
  }

  /** The page with this digest as one small picture, if it can be read and isn't too large for the record. */
  preview(project: ProjectSnapshot, digest: string, read: () => Promise<string>): Promise<string | undefined> {
    return this.#preview("list", project, digest, read)
  }

  #preview(size: PreviewSize, { projectPath }: ProjectSnapshot, digest: string, read: () => Promise<string>) {
    return this.#previews.get(`${size}:${projectPath}:${digest}`, async () => {
      const svg = await read().catch(() => undefined)
      return svg && this.#draw(size, projectPath, svg)
    })
  }

  async #draw(size: PreviewSize, projectRoot: string, page: string): Promise<string | undefined> {
    const svg = withAlikeFonts(withReadingOrder(page))
    const inlined = await inlineSvgProjectImages({ projectRoot, svg, pictures: this.#pictures[size] })
    const url = `data:image/svg+xml;base64,${Buffer.from(inlined).toString("base64")}`
    return url.length > longestPreview ? undefined : url
  }

  #inspect(svg: string): Inspection {
    try {
      return this.#transformer.inspect(svg)
    } catch {
      return undefined
    }
  }
}
