/*
 * Decides whether a part is drawn: tools by name and status, text and reasoning by having a
 * character that is not blank, other types by having an entry in PART_MAPPING.
 */
import type { Part, ToolPart } from "@vantelo/engine/client/operations"
import { PART_MAPPING } from "../parts/PART_MAPPING.ts"
import { isPending } from "../parts/isPending.ts"

const HIDDEN_TOOLS: ReadonlySet<string> = new Set(["todowrite"])

/**
 * A question is left out while its call is pending.
 */
const isToolShown = ({ tool, state }: ToolPart) => {
  if (HIDDEN_TOOLS.has(tool)) return false
  return tool !== "question" || !isPending(state.status)
}

const hasWords = (text: string) => /\S/.test(text)

/** Whether a part is drawn at all. */
export const renderable = (part: Part, showReasoningSummaries = true): boolean => {
  if (part.type === "tool") return isToolShown(part)
  if (part.type === "text") return hasWords(part.text)
  if (part.type === "reasoning") return showReasoningSummaries && hasWords(part.text)
  return part.type in PART_MAPPING
}
