import type { CalibrationVersion } from "../stores/CalibrationVersion.ts"
import type { DraftHistory } from "./CalibrationSource.ts"

const mostSteps = 100

interface EditHistory {
  /** Texts of the page, the oldest first. */
  readonly past: readonly string[]
  readonly present: string
  /** What the page's draft held when it was last heard of. It differs from `present` while that couldn't be stored. */
  readonly stored: string
  /** The next one to redo first. */
  readonly future: readonly string[]
}

/** What can be undone on each page. It lasts as long as the application runs, or until the page's edits are a version. */
export class EditHistories {
  readonly #histories = new Map<string, EditHistory>()
  readonly #lastPages = new Map<string, string>()
  /** The steps on the pages of versions from which the whole deck went back, as `keep` gives them. */
  readonly #left = new Map<string, readonly (() => void)[]>()

  /** The text that the next edit changes: the page as it is stored, with the edits that couldn't be. */
  latestText(projectId: string, pageId: string, visible: string): string {
    return this.#continued(projectId, pageId, visible)?.present ?? visible
  }

  record(projectId: string, pageId: string, visible: string, after: string): void {
    const known = this.#continued(projectId, pageId, visible)
    const past = known ? [...known.past, known.present] : [visible]
    this.#set(projectId, pageId, { past: past.slice(-mostSteps), present: after, stored: visible, future: [] })
  }

  /** Answers with what takes the next steps back, as if nobody had tried them. */
  keep(projectId: string, pageId: string): () => void {
    const key = keyOf(projectId, pageId)
    const known = this.#histories.get(key)
    const isLast = this.#lastPages.get(projectId) === pageId
    return () => {
      if (known) this.#histories.set(key, known)
      else this.#histories.delete(key)
      if (isLast) this.#lastPages.set(projectId, pageId)
    }
  }

  /** The whole deck goes back from this version, and may return to it. */
  leave({ id, projectId, slides }: CalibrationVersion): void {
    const steps = slides.map(({ slideId }) => this.keep(projectId, slideId))
    this.#left.set(id, steps)
  }

  returnTo(versionId: string): void {
    for (const takeUp of this.#left.get(versionId) ?? []) takeUp()
  }

  /** The page's draft holds the present text. */
  markStored(projectId: string, pageId: string): void {
    const key = keyOf(projectId, pageId)
    const history = this.#histories.get(key)
    if (history) this.#histories.set(key, { ...history, stored: history.present })
  }

  /** The text to go back to. */
  undo(projectId: string, pageId: string): string {
    const history = this.#histories.get(keyOf(projectId, pageId))
    const previous = history?.past.at(-1)
    if (!history || previous === undefined) throw new Error("Calibration Draft has nothing to undo")
    const { past, present, future } = history
    const steps = { past: past.slice(0, -1), present: previous, future: [present, ...future] }
    this.#set(projectId, pageId, { ...history, ...steps })
    return previous
  }

  redo(projectId: string, pageId: string): string {
    const history = this.#histories.get(keyOf(projectId, pageId))
    const next = history?.future[0]
    if (!history || next === undefined) throw new Error("Calibration Draft has nothing to redo")
    const { past, present, future } = history
    this.#set(projectId, pageId, { ...history, past: [...past, present], present: next, future: future.slice(1) })
    return next
  }

  /** Whatever somebody else has made of the page since is the latest step: nothing that was undone before comes after it. */
  follow(projectId: string, pageId: string, visible: string): void {
    const known = this.#histories.get(keyOf(projectId, pageId))
    if (known && ![known.present, known.stored].includes(visible)) this.adopt(projectId, pageId, visible, visible)
  }

  /** For a change that somebody else has made for the user. What it has replaced of the user's own is one step back. */
  adopt(projectId: string, pageId: string, before: string, after: string): void {
    const known = this.#histories.get(keyOf(projectId, pageId))
    if (known?.stored === after) return
    this.record(projectId, pageId, known?.stored ?? before, after)
    this.markStored(projectId, pageId)
  }

  forget(projectId: string, pageId: string): void {
    this.#histories.delete(keyOf(projectId, pageId))
    if (this.#lastPages.get(projectId) === pageId) this.#lastPages.delete(projectId)
  }

  /** Of the page that was edited last, or else of the given one. */
  latest(projectId: string, otherwise: string | undefined): DraftHistory | undefined {
    const pageId = this.#lastPages.get(projectId) ?? otherwise
    return pageId === undefined ? undefined : this.of(projectId, pageId)
  }

  of(projectId: string, pageId: string): DraftHistory | undefined {
    const history = this.#histories.get(keyOf(projectId, pageId))
    return history && { pageId, canUndo: history.past.length > 0, canRedo: history.future.length > 0 }
  }

  /** The page's history, unless somebody else has changed the page since. */
  #continued(projectId: string, pageId: string, visible: string): EditHistory | undefined {
    const known = this.#histories.get(keyOf(projectId, pageId))
    return known && [known.present, known.stored].includes(visible) ? known : undefined
  }

  #set(projectId: string, pageId: string, history: EditHistory): void {
    this.#histories.set(keyOf(projectId, pageId), history)
    this.#lastPages.set(projectId, pageId)
  }
}

const keyOf = (projectId: string, pageId: string) => `${projectId}:${pageId}`
