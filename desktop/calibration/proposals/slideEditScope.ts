import type { CalibrationScope } from "@vantelo/contracts/calibration"
import type { EditableSvgElement, SvgEditCommand } from "@vantelo/contracts/slideEditing"

export const isDeckScope = ({ kind }: CalibrationScope): boolean => kind === "SELECTED_PAGES" || kind === "DECK"

/** Or pages that have some. */
export const requireElements = (elements: readonly unknown[]): void => {
  if (elements.length === 0) throw new Error("AI Slide edit requires an editable element")
}

export const requireTarget = (scope: CalibrationScope, elements: readonly EditableSvgElement[]): void => {
  if (scope.kind === "ELEMENT" && !elements.some(({ id }) => id === scope.elementId)) {
    throw new Error("AI Slide edit target element was not found")
  }
}

/** The agent may change only what it was shown, and only what it was asked for. */
export const requireInScope = (
  scope: CalibrationScope,
  commands: readonly SvgEditCommand[],
  elements: readonly EditableSvgElement[],
): void => {
  const known = new Set(elements.map(({ id }) => id))
  const unknown = commands.find(({ elementId }) => !known.has(elementId))
  if (unknown) throw new Error(`AI Slide edit element was not found: ${unknown.elementId}`)
  if (scope.kind === "ELEMENT" && commands.some(({ elementId }) => elementId !== scope.elementId)) {
    throw new Error("AI Slide edit may only change the selected element")
  }
  requireWholes(commands, elements)
}

/** Models draw a chart bar by bar, and would move it as often. */
const requireWholes = (commands: readonly SvgEditCommand[], elements: readonly EditableSvgElement[]): void => {
  const moved = new Set<number>()
  for (const { type, elementId } of commands) {
    const { partOf } = elements.find(({ id }) => id === elementId) ?? {}
    if (partOf === undefined) continue
    if (type === "resize") throw new Error(`${elementId} is part of a chart or table, and has no size of its own`)
    if (type === "move" && moved.has(partOf)) {
      throw new Error(`${elementId} moves with its whole chart or table: move only one part of it`)
    }
    if (type === "move") moved.add(partOf)
  }
}

const categories: Readonly<Record<SvgEditCommand["type"], string>> = {
  "set-text": "text",
  "set-style": "style",
  move: "layout",
  resize: "layout",
  "set-bounds": "layout",
  "set-layer": "layer",
  "replace-image": "image",
  delete: "delete",
}

/** These are seen at a glance and undone with one step, so nobody needs to be asked first. */
const small: ReadonlySet<string> = new Set(["text", "style", "layout"])

export const riskOf = ({ kind }: CalibrationScope, commands: readonly SvgEditCommand[]): "LOW" | "HIGH" =>
  kind === "ELEMENT" && commands.every(({ type }) => small.has(categories[type])) ? "LOW" : "HIGH"

/**
 * For the page to put into words: how many changes, and of which kinds, or that the slide is done without any. It also says
 * where `edited` elements stand in place of a number that their chart can't read.
 */
export const summaryOf = (commands: readonly SvgEditCommand[], edited: readonly EditableSvgElement[]): string => {
  if (commands.length === 0) return "pages:1/1"
  const kinds = [...new Set(commands.map(({ type }) => categories[type]))].join(",")
  const isUnread = edited.some(
    (element) => element.isUnread && commands.some(({ elementId }) => elementId === element.id),
  )
  return `commands:${commands.length};categories:${kinds}${isUnread ? ";unread" : ""}`
}
