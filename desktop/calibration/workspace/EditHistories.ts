import type { DraftHistory } from "./CalibrationSource.ts"

const mostSteps = 100

interface EditHistory {
  /** Texts of the page, the oldest first. */
  readonly past: readonly string[]
  readonly present: string
  /** The next one to redo first. */
  readonly future: readonly string[]
}

/** What can be undone on each page. It lasts as long as the application runs, or until the page's edits are a version. */
export class EditHistories {
  readonly #histories = new Map<string, EditHistory>()
  readonly #lastPages = new Map<string, string>()

  record(projectId: string, pageId: string, before: string, after: string): void {
    const known = this.#histories.get(keyOf(projectId, pageId))
    // Somebody else may have changed the page since.
    const past = known?.present === before ? known.past : []
    this.#set(projectId, pageId, { past: [...past, before].slice(-mostSteps), present: after, future: [] })
  }

  /** The text to go back to. */
  undo(projectId: string, pageId: string): string {
    const history = this.#histories.get(keyOf(projectId, pageId))
    const previous = history?.past.at(-1)
    if (!history || previous === undefined) throw new Error("Calibration Draft has nothing to undo")
    const { past, present, future } = history
    this.#set(projectId, pageId, { past: past.slice(0, -1), present: previous, future: [present, ...future] })
    return previous
  }

  redo(projectId: string, pageId: string): string {
    const history = this.#histories.get(keyOf(projectId, pageId))
    const next = history?.future[0]
    if (!history || next === undefined) throw new Error("Calibration Draft has nothing to redo")
    const { past, present, future } = history
    this.#set(projectId, pageId, { past: [...past, present], present: next, future: future.slice(1) })
    return next
  }

  /** For a change that somebody else has made for the user, unless the page has a history of its own. */
  adopt(projectId: string, pageId: string, before: string, after: string): void {
    if (!this.#histories.has(keyOf(projectId, pageId))) this.record(projectId, pageId, before, after)
  }

  present(projectId: string, pageId: string): string | undefined {
    return this.#histories.get(keyOf(projectId, pageId))?.present
  }

  forget(projectId: string, pageId: string): void {
    this.#histories.delete(keyOf(projectId, pageId))
    if (this.#lastPages.get(projectId) === pageId) this.#lastPages.delete(projectId)
  }

  /** Of the page that was edited last, or else of the given one. */
  latest(projectId: string, otherwise: string | undefined): DraftHistory | undefined {
    const pageId = this.#lastPages.get(projectId) ?? otherwise
    const history = pageId === undefined ? undefined : this.#histories.get(keyOf(projectId, pageId))
    if (pageId === undefined || !history) return undefined
    return { pageId, canUndo: history.past.length > 0, canRedo: history.future.length > 0 }
  }

  #set(projectId: string, pageId: string, history: EditHistory): void {
    this.#histories.set(keyOf(projectId, pageId), history)
    this.#lastPages.set(projectId, pageId)
  }
}

const keyOf = (projectId: string, pageId: string) => `${projectId}:${pageId}`
