/** Whether a page may be changed so. Its user and the agent get the same answer. */
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { EditableSvgElement, SvgEditCommand } from "@vantelo/contracts/slideEditing"
import { takesWordsAlong } from "@vantelo/contracts/takesWordsAlong"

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

/** `inspect` gives the elements of the page before the changes. Most decks needn't be looked at. */
export const requireAllowed = (
  rules: PageRules,
  commands: readonly SvgEditCommand[],
  inspect: () => readonly EditableSvgElement[],
): void => {
  requireUnlocked(rules)
  if (!rules.keepsWords) return
  const elements = inspect()
  if (commands.some((command) => changesWords(command, elements))) throw new Error("Beautify text is immutable")
}

const changesWords = ({ type, elementId }: SvgEditCommand, elements: readonly EditableSvgElement[]): boolean => {
  if (type === "set-text") return true
  if (type !== "delete") return false
  const deleted = elements.find(({ id }) => id === elementId)
  return deleted !== undefined && takesWordsAlong(deleted, elements)
}
