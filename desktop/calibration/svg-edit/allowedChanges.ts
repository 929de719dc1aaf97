/** Whether a page may be changed so. Its user and the agent get the same answer. */
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { EditableSvgElement, SvgEditCommand } from "@vantelo/contracts/slideEditing"
import { takesWordsAlong } from "@vantelo/contracts/takesWordsAlong"
import { writeSame } from "@vantelo/contracts/writtenNumbers"

export interface PageRules {
  readonly isLocked: boolean
  /** The words of somebody else's deck aren't changed while it becomes beautiful. */
  readonly keepsWords: boolean
}

export const pageRules = ({ workflowType }: Pick<ProjectSnapshot, "workflowType">, isLocked: boolean): PageRules => ({
  isLocked,
  keepsWords: workflowType === "beautify-pptx",
})

export const requireUnlocked = ({ isLocked }: PageRules): void => {
  if (isLocked) throw new Error("Calibration page does not support direct editing")
}

/** `inspect` gives the elements of the page before the changes. Those that leave all words needn't look at them. */
export const requireAllowed = (
  rules: PageRules,
  commands: readonly SvgEditCommand[],
  inspect: () => readonly EditableSvgElement[],
): void => {
  requireUnlocked(rules)
  if (!commands.some(({ type }) => type === "set-text" || type === "delete")) return
  const elements = inspect()
  if (rules.keepsWords && commands.some((command) => changesWords(command, elements))) {
    throw new Error("Beautify text is immutable")
  }
  // All at once: the agent often sends the whole scale of a chart.
  const fixed = commands.filter((command) => changesAxis(command, elements)).map(({ elementId }) => elementId)
  if (fixed.length > 0) throw new Error(`Leave out what follows from the data of its chart: ${fixed.join(", ")}`)
}

const changesAxis = (command: SvgEditCommand, elements: readonly EditableSvgElement[]): boolean => {
  if (command.type !== "set-text") return false
  const changed = elements.find(({ id }) => id === command.elementId)
  return changed?.kind === "text" && changed.isFixed === true && !writeSame(command.value, changed.text)
}

const changesWords = ({ type, elementId }: SvgEditCommand, elements: readonly EditableSvgElement[]): boolean => {
  if (type === "set-text") return true
  if (type !== "delete") return false
  const deleted = elements.find(({ id }) => id === elementId)
  return deleted !== undefined && takesWordsAlong(deleted, elements)
}
