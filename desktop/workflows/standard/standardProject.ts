import type { ProjectStatus } from "@vantelo/contracts/project"
import type { ProjectSourceRecord, StandardSourceKind } from "@vantelo/contracts/projectSource"
import type { ParsedSourceKind } from "../../runtime/documents/FixedDocumentSourceParser.ts"

export const readableKinds = ["PDF", "DOCX", "PPTX", "XLSX", "MARKDOWN"] as const satisfies readonly ParsedSourceKind[]

export const isReadableKind = (kind: StandardSourceKind): kind is ParsedSourceKind =>
  readableKinds.some((readable) => readable === kind)

/** The documents that count: what its user has removed stays as a record only. */
export const enabledDocuments = (sources: readonly ProjectSourceRecord[]): readonly ProjectSourceRecord[] =>
  sources.filter(({ enabled, kind }) => enabled && isReadableKind(kind))

/**
 * Once its documents are being read, a project takes no more of them. Only where one couldn't be read, or none is left,
 * another can take its place.
 */
export const acceptsDocuments = (status: ProjectStatus, sources: readonly ProjectSourceRecord[]): boolean => {
  if (status === "CREATED" || status === "IMPORTING") return true
  const documents = enabledDocuments(sources)
  return status === "ANALYZING" && (documents.length === 0 || documents.some((source) => source.status === "FAILED"))
}

/** Whether the agent can tell what the deck is for. */
export const areAllRead = (sources: readonly ProjectSourceRecord[]): boolean => {
  const documents = enabledDocuments(sources)
  return documents.length > 0 && documents.every(({ status, summary }) => status === "READY" && summary !== undefined)
}
