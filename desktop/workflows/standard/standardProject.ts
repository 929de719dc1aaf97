import type { ProjectStatus } from "@vantelo/contracts/project"
import type { ProjectSourceRecord, StandardSourceKind } from "@vantelo/contracts/projectSource"
import type { ParsedSourceKind } from "../../runtime/documents/FixedDocumentSourceParser.ts"

export const readableKinds = ["PDF", "DOCX", "PPTX", "XLSX", "MARKDOWN"] as const satisfies readonly ParsedSourceKind[]

export const isReadableKind = (kind: StandardSourceKind): kind is ParsedSourceKind =>
  readableKinds.some((readable) => readable === kind)

/** The documents that count: what its user has removed stays as a record only. */
export const enabledDocuments = (sources: readonly ProjectSourceRecord[]): readonly ProjectSourceRecord[] =>
  sources.filter(({ enabled, kind }) => enabled && isReadableKind(kind))

/** Until the agent has said what the deck is for. */
export const acceptsDocuments = (status: ProjectStatus): boolean =>
  status === "CREATED" || status === "IMPORTING" || status === "ANALYZING"

/** Whether the agent can tell what the deck is for. */
export const areAllRead = (sources: readonly ProjectSourceRecord[]): boolean => {
  const documents = enabledDocuments(sources)
  return documents.length > 0 && documents.every(({ status, summary }) => status === "READY" && summary !== undefined)
}
