import type { ProjectSourceRecord } from "@vantelo/contracts/projectSource"
import { summarizeMarkdown } from "../../runtime/documents/summarizeMarkdown.ts"
import { enabledDocuments } from "./standardProject.ts"

/** So many characters leave a small model room to think. */
const MOST_CHARACTERS = 60_000

/**
 * What the agent learns of the documents, a paragraph for each. Where they don't fit into the room together, each is
 * summed up once more, so that the last one counts as much as the first.
 */
export const documentSummaries = (sources: readonly ProjectSourceRecord[], room = MOST_CHARACTERS): string => {
  const read = enabledDocuments(sources).filter(({ status, summary }) => status === "READY" && summary !== undefined)
  const length = read.reduce((sum, { summary = "" }) => sum + summary.length, 0)
  const share = length <= room ? Infinity : Math.floor(room / read.length)
  return read
    .map(
      ({ kind, id, summary = "" }) =>
        `[${kind}:${id}] ${share === Infinity ? summary : summarizeMarkdown(summary, share)}`,
    )
    .join("\n")
}
