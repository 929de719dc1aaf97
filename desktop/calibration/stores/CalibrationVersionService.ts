/*
 * Keeps a deck's history as a chain of versions, with the rows in the persistence and the texts in
 * the content store. A change starts from the current version, gets its texts stored under their
 * digests, and becomes a new version that lists every page of the deck. The order of texts, pages
 * and rows matters, because a process may stop between any two steps. Changing or restoring a
 * whole deck stores the rows before the pages take their places, while the checkpoint of a single
 * draft replaces the page first and can be repeated.
 */
import { type SlideRevision, slideRevisionSchema } from "@vantelo/contracts/slideEditing"
import { allDifferent, countsFromOne } from "@vantelo/contracts/conventions"
import { sha256 } from "../../files/sha256.ts"
import {
  type CalibrationVersion,
  manifestDigestOf,
  type NewCalibrationVersion,
  requireCurrent,
  type VersionPage,
} from "./CalibrationVersion.ts"
import type { LocalCalibrationContentStore, PageRestore, PreparedPages } from "./LocalCalibrationContentStore.ts"
import type { SlideDraft } from "./SlideDraft.ts"
import type { SqliteCalibrationPersistence } from "./SqliteCalibrationPersistence.ts"

interface Deck {
  readonly projectId: string
  readonly projectPath: string
}

export interface DeckPage {
  readonly slideId: string
  /**
   * Nothing here sorts the pages, so the caller passes them already in order.
   */
  readonly pageIndex: number
  readonly svg: string
}

export interface DraftSave extends Deck {
  readonly calibrationVersionId: string
  readonly slideId: string
  /**
   * The digest of the page in the version that the draft starts from. It has to match that
   * version's entry for the slide.
   */
  readonly baseDigest: string
  readonly svg: string
  /** The digest of the draft that the text was made from, or null when there was none. Without it any is replaced. */
  readonly replaces?: string | null
}

export interface DraftCheckpointRequest extends Deck {
  readonly calibrationVersionId: string
  readonly slideId: string
  readonly sourcePath: string
  readonly projectRevision: number
  /**
   * Becomes part of the file names, so that 7 gives `0007-before.svg`. A checkpoint takes whole
   * numbers from 1 to 9999.
   */
  readonly revisionVersion: number
  readonly intent: string
}

export interface PageChange {
  readonly slideId: string
  readonly sourcePath: string
  readonly projectRevision: number
  readonly revisionVersion: number
  /** The new text lies among the blobs. */
  readonly afterDigest: string
}

export interface DeckChange extends Deck {
  readonly calibrationVersionId: string
  readonly pages: readonly PageChange[]
  readonly intent: string
  /** What the agent was asked for. */
  readonly instruction: string
}

export interface VersionRestore extends Deck {
  readonly targetVersionId: string
  /** Every page of the deck, with the file that is exported. */
  readonly pages: readonly { readonly slideId: string; readonly sourcePath: string }[]
  /**
   * Without it the new version gets `restore:` followed by the id of the target.
   */
  readonly intent?: string
}

interface Options {
  readonly persistence: SqliteCalibrationPersistence
  readonly content: LocalCalibrationContentStore
  readonly id: () => string
  readonly now?: () => string
}

/** The versions of a deck: the generated one, one for each change of a page or of all at once, and those taken back. */
export class CalibrationVersionService {
  readonly #persistence: SqliteCalibrationPersistence
  readonly #content: LocalCalibrationContentStore
  readonly #id: () => string
  readonly #now: () => string

  constructor({ persistence, content, id, now = () => new Date().toISOString() }: Options) {
    this.#persistence = persistence
    this.#content = content
    this.#id = id
    this.#now = now
  }

  /** The current version; the first time one of the pages as they are. */
  async ensureBaseline({ projectId, projectPath, pages }: Deck & { readonly pages: readonly DeckPage[] }) {
    requireDeck({ projectId, projectPath })
    const current = await this.#persistence.loadCurrentVersion(projectId)
    // Once a version exists the given pages are not even validated, so calling this again neither
    // changes nor adds anything.
    if (current) return current
    validatePages(pages)
    const slides: VersionPage[] = []
    for (const { slideId, pageIndex, svg } of pages) {
      const contentDigest = sha256(svg)
      // The blobs come before the row, so a stored version doesn't name a text that was never
      // written. A failure halfway leaves blobs that a repeated call can write again.
      await this.#content.writeBlob(projectPath, contentDigest, svg)
      slides.push({ slideId, pageIndex, contentDigest })
    }
    return this.#persistence.createVersion(this.#version({ projectId, source: "BASELINE", slides }))
  }

  /**
   * Saves the text of one page without making a version. The draft is tied to the version and the
   * digest it started from, and `checkpointDraft` later compares both.
   */
  async saveDraft({ svg, replaces, ...draft }: DraftSave): Promise<SlideDraft> {
    requireDeck(draft)
    const { projectId, projectPath, slideId, baseDigest } = draft
    const version = await requireCurrent(this.#persistence, projectId, draft.calibrationVersionId)
    if (requireVersionPage(version, slideId).contentDigest !== baseDigest) {
      throw new Error("Calibration Draft base content is stale")
    }
    if (svg.trim() === "") throw new Error("Calibration Draft SVG is required")
    // The text is written beside the earlier draft at this point. `using` disposes of the prepared
    // file however the method ends.
    using text = await this.#content.prepareDraft(projectPath, slideId, svg)
    const { digest: draftDigest, relativePath: draftPath, putInPlace } = text
    const base = { projectId, slideId, baseVersionId: version.id, baseDigest }
    const next = { ...base, draftDigest, draftPath, status: "SAVED", updatedAt: this.#now() } as const
    // The file is swapped from within the persistence's save, which can register how to undo it.
    // Replacing the file out here could leave a row and a file that disagree.
    await this.#persistence.saveDraft(next, { replaces, putInPlace })
    const stored = await this.#persistence.loadDraft(projectId, slideId)
    if (!stored) throw new Error("Calibration Draft was not saved")
    return stored
  }

  /**
   * Turns the saved draft of one page into a new version and a revision. A call that stopped after
   * the page was replaced can be repeated with the same revision number, as long as the version
   * and the draft's row are still the same.
   */
  async checkpointDraft(request: DraftCheckpointRequest): Promise<CalibrationVersion> {
    requireDeck(request)
    const { projectId, projectPath, slideId, sourcePath, projectRevision, revisionVersion, intent } = request
    const version = await requireCurrent(this.#persistence, projectId, request.calibrationVersionId)
    const page = requireVersionPage(version, slideId)
    const draft = await this.#persistence.loadDraft(projectId, slideId)
    // A missing draft yields undefined, which equals no version id, so this one test covers both a
    // missing draft and one made from another version.
    if (draft?.baseVersionId !== version.id || draft.baseDigest !== page.contentDigest) {
      throw new Error("Calibration Draft is missing or stale")
    }
    const { draftDigest } = draft
    const svg = await this.#content.readDraft(projectPath, slideId, draftDigest)
    // The new version refers to this digest, and a later restore reads the text from the blobs.
    // The draft's own file won't do, since the next save replaces it.
    await this.#content.writeBlob(projectPath, draftDigest, svg)
    // The page on disk changes here, before any row does. When the page already holds the draft,
    // the store only checks that both revision files are complete.
    const files = await this.#content.checkpointDraft({
      projectPath,
      slideId,
      sourcePath,
      expectedBaseDigest: page.contentDigest,
      draftDigest,
      revisionVersion,
    })
    // Comparing by identity works because `page` was found in this same `version.slides`.
    const slides = version.slides.map((each) => (each === page ? { ...each, contentDigest: draftDigest } : each))
    const next = this.#version({ projectId, source: "CHECKPOINT", baseVersionId: version.id, intent, slides })
    // The revision takes its time from the version, so that the two carry the same one.
    const made = { source: "USER" as const, projectRevision, instruction: intent, createdAt: next.createdAt }
    const revision = this.#revision({ projectId, slideId, version: revisionVersion, ...files, ...made })
    return this.#persistence.checkpoint(next, revision)
  }

  /**
   * Makes one version of all pages that the agent has changed, or changes nothing. The rows decide: the pages are written
   * before and take their places afterwards, and `settleCalibration` makes up for a process that died between. `alongside`
   * belongs to the same transaction.
   */
  async changeDeck(change: DeckChange, alongside: () => void): Promise<CalibrationVersion> {
    requireDeck(change)
    const { projectId, projectPath, pages, intent, instruction } = change
    const version = await requireCurrent(this.#persistence, projectId, change.calibrationVersionId)
    // With pages a, b and c and a change to b alone, the new version lists a and c with their old
    // digests and b with `afterDigest`.
    const after = new Map(pages.map(({ slideId, afterDigest }) => [slideId, afterDigest]))
    const slides = version.slides.map((slide) => {
      return { ...slide, contentDigest: after.get(slide.slideId) ?? slide.contentDigest }
    })
    const next = this.#version({ projectId, source: "CHECKPOINT", baseVersionId: version.id, intent, slides })
    const made = { projectId, source: "AI", instruction, createdAt: next.createdAt } as const
    const revisions: SlideRevision[] = []
    const texts: PageRestore[] = []
    for (const { slideId, sourcePath, projectRevision, revisionVersion, afterDigest } of pages) {
      // The map above would pass over a slide that isn't in the version. This lookup throws
      // instead, before a row or an exported page has changed.
      const beforeDigest = requireVersionPage(version, slideId).contentDigest
      const before = await this.#content.readBlob(projectPath, beforeDigest)
      const svg = await this.#content.readBlob(projectPath, afterDigest)
      const files = await this.#content.writeRevision(projectPath, { slideId, revisionVersion }, { before, after: svg })
      const page = { slideId, projectRevision, version: revisionVersion, beforeDigest, afterDigest }
      revisions.push(this.#revision({ ...made, ...page, ...files }))
      // `expectedDigest` belongs to the new text, not to the one being replaced. A page whose file
      // already has that digest is left alone.
      texts.push({ sourcePath, expectedDigest: afterDigest, svg })
    }
    using written = await this.#content.preparePages({ projectPath, pages: texts })
    // If this throws, the pages have not been touched, and `using` discards the prepared files.
    const added = await this.#persistence.createRevisedVersion(next, revisions, alongside)
    // This is the function below, which swallows failures: the version is stored by now, so the
    // caller gets it even if a page could not be replaced.
    putInPlace(written)
    return added
  }

  /** Makes an earlier version current again, as a new one. */
  async restoreVersion(request: VersionRestore): Promise<CalibrationVersion> {
    requireDeck(request)
    const { projectId, projectPath, targetVersionId, pages: roster } = request
    if (targetVersionId.trim() === "") throw new Error("Calibration restore identity is required")
    const current = await this.#persistence.loadCurrentVersion(projectId)
    const target = await this.#persistence.loadVersion(projectId, targetVersionId)
    if (!current || !target) throw new Error("Calibration Version was not found")
    if (current.id === target.id) throw new Error("Calibration Version is already current")
    // Equal lengths alone don't prove a match. For slides a, b and c a roster of a, b and b passes
    // here and fails in `#restorePages`, where c has no path.
    if (roster.length !== target.slides.length) throw new Error("Calibration restore page roster is incomplete")
    using written = await this.#content.preparePages({ projectPath, pages: await this.#restorePages(request, target) })
    const intent = request.intent ?? `restore:${targetVersionId}`
    // The base is the version being left, not the target. Restoring the first of three versions
    // adds a fourth, based on the third, with the slides of the first.
    const next = { projectId, source: "RESTORE" as const, baseVersionId: current.id, intent, slides: target.slides }
    const restored = await this.#persistence.createVersion(this.#version(next))
    putInPlace(written)
    return restored
  }

  async #restorePages({ projectPath, pages: roster }: VersionRestore, { slides }: CalibrationVersion) {
    const sources = new Map(roster.map(({ slideId, sourcePath }) => [slideId, sourcePath]))
    // One unreadable blob rejects the whole list, before any page is prepared.
    return Promise.all(
      slides.map(async ({ slideId, contentDigest: expectedDigest }) => {
        const sourcePath = sources.get(slideId)
        if (sourcePath === undefined) throw new Error("Calibration restore page roster is incomplete")
        return { sourcePath, expectedDigest, svg: await this.#content.readBlob(projectPath, expectedDigest) }
      }),
    )
  }

  #revision(fields: Omit<SlideRevision, "id">): SlideRevision {
    // The id is set after the spread, and the schema refuses a malformed revision before it
    // reaches the persistence.
    return slideRevisionSchema.parse({ ...fields, id: this.#id() })
  }

  #version(fields: Omit<NewCalibrationVersion, "id" | "manifestDigest" | "createdAt">): NewCalibrationVersion {
    // The manifest digest is computed from the very slides that are stored, so callers can't pass
    // one that doesn't fit them.
    return { ...fields, id: this.#id(), manifestDigest: manifestDigestOf(fields.slides), createdAt: this.#now() }
  }
}

/** The rows have decided. A page that can't take its place now does when the deck is read again. */
const putInPlace = (pages: PreparedPages) => {
  try {
    pages.putInPlace()
  } catch {
    // The next reader hears of it, if it lasts.
  }
}

const requireDeck = ({ projectId, projectPath }: Deck) => {
  // Identifiers made of white space count as missing.
  if (projectId.trim() === "" || projectPath.trim() === "") throw new Error("Calibration Project identity is required")
}

const requireVersionPage = ({ slides }: CalibrationVersion, slideId: string): VersionPage => {
  const page = slides.find((slide) => slide.slideId === slideId)
  if (!page) throw new Error("Calibration page is not part of the Version")
  return page
}

const validatePages = (pages: readonly DeckPage[]) => {
  // An empty deck is refused too, since `every` alone would accept an empty list.
  const isComplete =
    pages.length > 0 &&
    countsFromOne(pages.map(({ pageIndex }) => pageIndex)) &&
    pages.every(({ slideId, svg }) => slideId.trim() !== "" && svg.trim() !== "")
  if (!isComplete) throw new Error("Calibration pages must be non-empty, ordered and complete")
  // Versions look pages up by slide id and take the first match, so a second page with the same id
  // could never be found.
  if (!allDifferent(pages.map(({ slideId }) => slideId))) throw new Error("Calibration pages contain duplicates")
}
