import type { CalibrationScope } from "@vantelo/contracts/calibration"
import type { EditableSvgElement, SvgEditCommand } from "@vantelo/contracts/slideEditing"

export const isDeckScope = ({ kind }: CalibrationScope): boolean => kind === "SELECTED_PAGES" || kind === "DECK"

export const requireElements = (elements: readonly EditableSvgElement[]): void => {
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

/** For the page to put into words: how many changes, and of which kinds. */
export const summaryOf = (commands: readonly SvgEditCommand[]): string =>
  `commands:${commands.length};categories:${[...new Set(commands.map(({ type }) => categories[type]))].join(",")}`
