import { createMemo, type Accessor } from "solid-js"
import type { EditableSvgElement } from "@vantelo/contracts/slideEditing"
import type { CalibrationRecord } from "./createCalibrationRecord.ts"
import { runsOffSlide } from "@vantelo/contracts/runsOffSlide"

const textBounds = "calibration.issue.textBounds"

interface Findings {
  readonly refused: ReadonlySet<string>
  /**
   * Texts that seemed to run off before anybody had changed their slide. The check has passed them: where a page sets its
   * sizes in its own way, the boxes here are estimates.
   */
  readonly passed: ReadonlyMap<string, ReadonlySet<string>>
}

/** Finds what the export will refuse while people work on a slide. */
export const createRefusedTexts = (
  record: Pick<CalibrationRecord, "workspace">,
  elements: Accessor<readonly EditableSvgElement[]>,
) => {
  const offSlide = createMemo(() => {
    const canvas = record.workspace()?.editing?.document.canvas
    return canvas ? elements().filter((element) => runsOffSlide(element, canvas)) : []
  })
  const findings = createMemo<Findings>((known = { refused: new Set(), passed: new Map() }) => {
    const { editing, draft } = record.workspace() ?? {}
    if (!editing) return known
    const { pageId } = editing
    const found = offSlide().map(({ id }) => id)
    const passed = known.passed.get(pageId) ?? new Set(draft?.pageId === pageId ? [] : found)
    const others = [...known.refused].filter((id) => id !== pageId)
    const isRefused = found.some((id) => !passed.has(id))
    return {
      refused: new Set(isRefused ? [...others, pageId] : others),
      passed: new Map([...known.passed, [pageId, passed]]),
    }
  })
  /** The check has found one on this slide, and people look for it. */
  const isFound = (pageId: string) =>
    record.workspace()?.queue.some((item) => item.pageId === pageId && item.title === textBounds)
  return {
    /** Whether the export will refuse the deck for this text of the slide in view. */
    isRefused: (element: EditableSvgElement) => {
      const pageId = record.workspace()?.editing?.pageId ?? ""
      const hasPassed = findings().passed.get(pageId)?.has(element.id) && !isFound(pageId)
      return !hasPassed && offSlide().includes(element)
    },
    /** Slides with such a text, as far as they have been in view. */
    refusedPages: () => findings().refused,
  }
}
