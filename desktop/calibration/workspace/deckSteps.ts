import type { CalibrationVersion } from "../stores/CalibrationVersion.ts"
import type { SqliteCalibrationHistoryPersistence } from "../stores/SqliteCalibrationHistoryPersistence.ts"
import type { PageCommand, PageEdits } from "./PageEdits.ts"
import { restoreVersion, type RestoreOptions } from "./restoreVersion.ts"

/**
 * The versions that lead back before an accepted change of the whole deck, and forth again. They follow from the deck's
 * versions alone, so that a restart ends nothing. Any other version does, as leaving a page ends the steps of its edits.
 */
export const deckStepsOf = (versions: readonly CalibrationVersion[]) => {
  let past: string[] = []
  let future: string[] = []
  for (const { baseVersionId: before = "", intent = "" } of versions) {
    if (intent.startsWith("undo:")) {
      past.pop()
      future.push(before)
    } else if (intent.startsWith("redo:")) {
      future.pop()
      past.push(before)
    } else {
      past = intent.startsWith("proposal:") ? [...past, before] : []
      future = []
    }
  }
  return { undo: past.at(-1), redo: future.at(-1) }
}

interface Options extends RestoreOptions {
  readonly edits: PageEdits
  readonly history: SqliteCalibrationHistoryPersistence
}

/** One step back or forth: over the page's own edits first, then over a change of the whole deck. */
export const takeStep = async (options: Options, direction: "undo" | "redo", command: PageCommand): Promise<void> => {
  const { edits, history, histories, versions } = options
  const { projectId, pageId } = command
  const own = histories.of(projectId, pageId)?.[direction === "undo" ? "canUndo" : "canRedo"]
  const target = deckStepsOf((await history.load(projectId)).versions)[direction]
  if (own || target === undefined) return edits[direction](command)
  const version = await versions.loadCurrentVersion(projectId)
  // Another window has edited a slide since. That isn't lost: the answer offers to undo it first.
  if (!version || (await versions.loadDrafts(version)).length > 0) return
  if (direction === "undo") histories.leave(version)
  await restoreVersion(options, { ...command, restoreVersionId: target }, `${direction}:${target}`)
  if (direction === "redo") histories.returnTo(target)
}
