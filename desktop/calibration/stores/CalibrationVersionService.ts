import { slideRevisionSchema } from "@vantelo/contracts/slideEditing"
import { allDifferent, countsFromOne } from "@vantelo/contracts/conventions"
import { sha256 } from "../../files/sha256.ts"
import {
  type CalibrationVersion,
  manifestDigestOf,
  type NewCalibrationVersion,
  requireCurrent,
  type VersionPage,
} from "./CalibrationVersion.ts"
import type { LocalCalibrationContentStore } from "./LocalCalibrationContentStore.ts"
import type { SlideDraft } from "./SlideDraft.ts"
import type { SqliteCalibrationPersistence } from "./SqliteCalibrationPersistence.ts"

interface Deck {
  readonly projectId: string
  readonly projectPath: string
}

export interface DeckPage {
  readonly slideId: string
  readonly pageIndex: number
  readonly svg: string
}

export interface DraftSave extends Deck {
  readonly calibrationVersionId: string
  readonly slideId: string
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
  readonly revisionVersion: number
  readonly intent: string
}

export interface VersionRestore extends Deck {
  readonly targetVersionId: string
  /** Every page of the deck, with the file that is exported. */
  readonly pages: readonly { readonly slideId: string; readonly sourcePath: string }[]
  readonly intent?: string
}

interface Options {
  readonly persistence: SqliteCalibrationPersistence
  readonly content: LocalCalibrationContentStore
  readonly id: () => string
  readonly now?: () => string
}

/** The versions of a deck: the generated one, one for each page that the user has changed, and those taken back. */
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
    if (current) return current
    validatePages(pages)
    const slides: VersionPage[] = []
    for (const { slideId, pageIndex, svg } of pages) {
      const contentDigest = sha256(svg)
      await this.#content.writeBlob(projectPath, contentDigest, svg)
      slides.push({ slideId, pageIndex, contentDigest })
    }
    return this.#persistence.createVersion(this.#version({ projectId, source: "BASELINE", slides }))
  }

  async saveDraft({ svg, replaces, ...draft }: DraftSave): Promise<SlideDraft> {
    requireDeck(draft)
    const { projectId, projectPath, slideId, baseDigest } = draft
    const version = await requireCurrent(this.#persistence, projectId, draft.calibrationVersionId)
    if (requireVersionPage(version, slideId).contentDigest !== baseDigest) {
      throw new Error("Calibration Draft base content is stale")
    }
    if (svg.trim() === "") throw new Error("Calibration Draft SVG is required")
    using text = await this.#content.prepareDraft(projectPath, slideId, svg)
    const { digest: draftDigest, relativePath: draftPath, putInPlace } = text
    const base = { projectId, slideId, baseVersionId: version.id, baseDigest }
    const next = { ...base, draftDigest, draftPath, status: "SAVED", updatedAt: this.#now() } as const
    await this.#persistence.saveDraft(next, { replaces, putInPlace })
    const stored = await this.#persistence.loadDraft(projectId, slideId)
    if (!stored) throw new Error("Calibration Draft was not saved")
    return stored
  }

  async checkpointDraft(request: DraftCheckpointRequest): Promise<CalibrationVersion> {
    requireDeck(request)
    const { projectId, projectPath, slideId, sourcePath, projectRevision, revisionVersion, intent } = request
    const version = await requireCurrent(this.#persistence, projectId, request.calibrationVersionId)
    const page = requireVersionPage(version, slideId)
    const draft = await this.#persistence.loadDraft(projectId, slideId)
    if (draft?.baseVersionId !== version.id || draft.baseDigest !== page.contentDigest) {
      throw new Error("Calibration Draft is missing or stale")
    }
    const { draftDigest } = draft
    const svg = await this.#content.readDraft(projectPath, slideId, draftDigest)
    await this.#content.writeBlob(projectPath, draftDigest, svg)
    const files = await this.#content.checkpointDraft({
      projectPath,
      slideId,
      sourcePath,
      expectedBaseDigest: page.contentDigest,
      draftDigest,
      revisionVersion,
    })
    const slides = version.slides.map((each) => (each === page ? { ...each, contentDigest: draftDigest } : each))
    const next = this.#version({ projectId, source: "CHECKPOINT", baseVersionId: version.id, intent, slides })
    const revision = slideRevisionSchema.parse({
      id: this.#id(),
      projectId,
      slideId,
      source: "USER",
      projectRevision,
      version: revisionVersion,
      ...files,
      instruction: intent,
      createdAt: next.createdAt,
    })
    return this.#persistence.checkpoint(next, revision)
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
    if (roster.length !== target.slides.length) throw new Error("Calibration restore page roster is incomplete")
    const wanted = await this.#restorePages(request, target)
    const present = await this.#restorePages(request, current)
    await this.#content.restoreVersion({ projectPath, pages: wanted })
    const intent = request.intent ?? `restore:${targetVersionId}`
    const next = { projectId, source: "RESTORE" as const, baseVersionId: current.id, intent, slides: target.slides }
    try {
      return await this.#persistence.createVersion(this.#version(next))
    } catch (failure) {
      await this.#content.restoreVersion({ projectPath, pages: present })
      throw failure
    }
  }

  async #restorePages({ projectPath, pages: roster }: VersionRestore, { slides }: CalibrationVersion) {
    const sources = new Map(roster.map(({ slideId, sourcePath }) => [slideId, sourcePath]))
    return Promise.all(
      slides.map(async ({ slideId, contentDigest: expectedDigest }) => {
        const sourcePath = sources.get(slideId)
        if (sourcePath === undefined) throw new Error("Calibration restore page roster is incomplete")
        return { sourcePath, expectedDigest, svg: await this.#content.readBlob(projectPath, expectedDigest) }
      }),
    )
  }

  #version(fields: Omit<NewCalibrationVersion, "id" | "manifestDigest" | "createdAt">): NewCalibrationVersion {
    return { ...fields, id: this.#id(), manifestDigest: manifestDigestOf(fields.slides), createdAt: this.#now() }
  }
}

const requireDeck = ({ projectId, projectPath }: Deck) => {
  if (projectId.trim() === "" || projectPath.trim() === "") throw new Error("Calibration Project identity is required")
}

export const requireVersionPage = ({ slides }: CalibrationVersion, slideId: string): VersionPage => {
  const page = slides.find((slide) => slide.slideId === slideId)
  if (!page) throw new Error("Calibration page is not part of the Version")
  return page
}

const validatePages = (pages: readonly DeckPage[]) => {
  const isComplete =
    pages.length > 0 &&
    countsFromOne(pages.map(({ pageIndex }) => pageIndex)) &&
    pages.every(({ slideId, svg }) => slideId.trim() !== "" && svg.trim() !== "")
  if (!isComplete) throw new Error("Calibration pages must be non-empty, ordered and complete")
  if (!allDifferent(pages.map(({ slideId }) => slideId))) throw new Error("Calibration pages contain duplicates")
}
