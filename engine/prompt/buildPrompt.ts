/** Asks for the summary that takes the place of a conversation's older part. */
import { text } from "./text.ts"

const sections = text("agents/summary-sections").trim()

const tagged = (tag: string, content: string) => `<${tag}>\n${content}\n</${tag}>`

export interface SummaryRequest {
  /** The summary that the new one takes the place of. */
  readonly previousSummary?: string | undefined
  /** What the summary has to take into account beside the conversation. */
  readonly context: ReadonlyArray<string>
}

export const buildPrompt = ({ previousSummary, context }: SummaryRequest): string =>
  [
    previousSummary
      ? "Update the anchored summary below with the conversation since then."
      : "Create an anchored summary of the conversation so far.",
    ...(previousSummary ? [tagged("previous-summary", previousSummary)] : []),
    ...context.map((content) => tagged("context", content)),
    sections,
  ].join("\n\n")
