import { slideRevisionSchema, type SlideRevision } from "@vantelo/contracts/slideEditing"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { canonicalProjectFolder } from "../../files/paths.ts"
import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { type OnFailure, readTogether, transaction } from "../../storage/transaction.ts"
import {
  addVersion,
  type CalibrationVersion,
  findCurrentVersion,
  findVersion,
  type NewCalibrationVersion,
  requireValidVersion,
} from "./CalibrationVersion.ts"
import { addRevisedVersion } from "./addRevisedVersion.ts"
import { readDraftFile } from "./calibrationFiles.ts"
import {
  DraftChanged,
  findDraft,
  isDraftOf,
  listDrafts,
  putDraft,
  removeDraft,
  requireDraft,
  requireValidDraft,
  type SlideDraft,
} from "./SlideDraft.ts"
import { requireFilled } from "./recordRules.ts"

type DraftProject = Pick<ProjectSnapshot, "id" | "projectPath">

export interface DraftText {
  readonly draft: SlideDraft
  readonly svg: string
}

export interface DraftReplacement {
  /** The digest of the draft that this one continues, or null when there was none. Without it any draft is replaced. */
  readonly replaces?: string | null | undefined
  /** Puts the draft's text in place, while no other process can write: file and row always come from the same save. */
  readonly putInPlace?: (onFailure: OnFailure) => void
}

/** The versions of each project's deck, and the drafts that become part of them. */
export class SqliteCalibrationPersistence {
  readonly #database: ProductDatabase

  constructor(database: ProductDatabase) {
    this.#database = database
  }

  async loadCurrentVersion(projectId: string): Promise<CalibrationVersion | undefined> {
    requireFilled({ "Project ID": projectId })
    return readTogether(this.#database, () => findCurrentVersion(this.#database, projectId))
  }

  async loadVersion(projectId: string, versionId: string): Promise<CalibrationVersion | undefined> {
    requireFilled({ "Project ID": projectId, "Calibration Version ID": versionId })
    return readTogether(this.#database, () => findVersion(this.#database, projectId, versionId))
  }

  /** Makes the version the current one. A project that has a baseline already keeps that, and gets it as answer. */
  async createVersion(version: NewCalibrationVersion): Promise<CalibrationVersion> {
    requireValidVersion(version)
    return transaction(this.#database, () => addVersion(this.#database, version))
  }

  /** The same for one that the agent's changes lead to. `alongside` happens with it, or neither does. */
  async createRevisedVersion(
    version: NewCalibrationVersion,
    revisions: readonly SlideRevision[],
    alongside: () => void,
  ): Promise<CalibrationVersion> {
    requireValidVersion(version)
    return transaction(this.#database, () => {
      alongside()
      return addRevisedVersion(this.#database, version, revisions)
    })
  }

  async loadDraft(projectId: string, slideId: string): Promise<SlideDraft | undefined> {
    requireFilled({ "Project ID": projectId, "Slide ID": slideId })
    return findDraft(this.#database, projectId, slideId)
  }

  /** All drafts that were made on this version. */
  async loadDrafts(version: CalibrationVersion): Promise<readonly SlideDraft[]> {
    return listDrafts(this.#database, version.projectId).filter((draft) => isDraftOf(version, draft))
  }

  /** The draft with its text, both from the same save: another process may make one between two looks. */
  async readDraft({ id, projectPath }: DraftProject, slideId: string): Promise<DraftText | undefined> {
    // As most pages.
    if (!findDraft(this.#database, id, slideId)) return undefined
    const folder = await canonicalProjectFolder(projectPath)
    const read = () => {
      const draft = findDraft(this.#database, id, slideId)
      return draft && { draft, svg: readDraftFile(folder, slideId, draft.draftDigest) }
    }
    try {
      return read()
    } catch {
      return transaction(this.#database, read)
    }
  }

  async saveDraft(draft: SlideDraft, { replaces, putInPlace }: DraftReplacement = {}): Promise<void> {
    requireValidDraft(draft)
    transaction(this.#database, (onFailure) => {
      const version = findCurrentVersion(this.#database, draft.projectId)
      if (version?.id !== draft.baseVersionId) throw new Error("Calibration Draft base Version is stale")
      if (digestOf(version, draft.slideId) !== draft.baseDigest) {
        throw new Error("Calibration Draft base content is stale")
      }
      if (replaces !== undefined) requireDraft(this.#database, draft, replaces)
      putDraft(this.#database, draft)
      putInPlace?.(onFailure)
    })
  }

  async deleteDraft(projectId: string, slideId: string, expected?: string | null): Promise<void> {
    requireFilled({ "Project ID": projectId, "Slide ID": slideId })
    transaction(this.#database, () => {
      if (expected !== undefined) requireDraft(this.#database, { projectId, slideId }, expected)
      removeDraft(this.#database, projectId, slideId)
    })
  }

  /** Turns the draft of the revision's slide into the new version. */
  async checkpoint(version: NewCalibrationVersion, input: SlideRevision): Promise<CalibrationVersion> {
    requireValidVersion(version)
    const revision = slideRevisionSchema.parse(input)
    if (revision.projectId !== version.projectId) throw new Error("Checkpoint Revision belongs to another Project")
    if (digestOf(version, revision.slideId) !== revision.afterDigest) {
      throw new Error("Checkpoint Version does not contain the Revision output")
    }
    return transaction(this.#database, () => {
      requireSameDraft(this.#database, version, revision)
      return addRevisedVersion(this.#database, version, [revision])
    })
  }
}

const digestOf = ({ slides }: Pick<CalibrationVersion, "slides">, slideId: string) =>
  slides.find((slide) => slide.slideId === slideId)?.contentDigest

/** The draft may have been saved again since its text was put in the page's place. */
const requireSameDraft = (
  database: ProductDatabase,
  { baseVersionId }: NewCalibrationVersion,
  { projectId, slideId, beforeDigest, afterDigest }: SlideRevision,
) => {
  const draft = findDraft(database, projectId, slideId)
  if (
    !draft ||
    draft.baseVersionId !== baseVersionId ||
    draft.baseDigest !== beforeDigest ||
    draft.draftDigest !== afterDigest
  ) {
    throw new DraftChanged("Checkpoint Draft changed before commit")
  }
}
