/*
 * Defines the rows of the timeline and how a view can recognize them after a rebuild. The key
 * tells which row it is, and the deep comparison tells whether its content has changed, so equal
 * rows can be told even though they are new objects.
 */
import type { SnapshotFileDiff } from "@vantelo/engine/client/operations"
import type { PartGroup } from "./groupParts.ts"

/** What one row of a session's timeline shows. Each belongs to the turn of a user's message. */
export type TimelineRow = { readonly userMessageID: string } & (
  | { readonly _tag: "TurnGap" }
  | { readonly _tag: "CommentStrip" }
  | {
      readonly _tag: "UserMessage"
      /** Whether the turn begins here, and not with its comments. */
      readonly anchor: boolean
    }
  | { readonly _tag: "TurnDivider"; readonly label: "compaction" | "interrupted" }
  | { readonly _tag: "AssistantPart"; readonly group: PartGroup; readonly previousAssistantPart: boolean }
  | { readonly _tag: "Thinking"; readonly reasoningHeading?: string | undefined }
  | { readonly _tag: "DiffSummary"; readonly diffs: readonly SnapshotFileDiff[] }
  | { readonly _tag: "Error"; readonly text: string }
  | { readonly _tag: "Retry" }
)

/**
 * A new tag fails to compile until it has a name here. Two tags with one name would give colliding
 * keys.
 */
const names: Readonly<Record<TimelineRow["_tag"], string>> = {
  TurnGap: "turn-gap",
  CommentStrip: "comment-strip",
  UserMessage: "user-message",
  TurnDivider: "turn-divider",
  AssistantPart: "assistant-part",
  Thinking: "thinking",
  DiffSummary: "diff-summary",
  Error: "error",
  Retry: "retry",
}

/**
 * A turn can have several rows of these two kinds, so the label or the group's key must tell them
 * apart, as in "turn-divider:msg_1:interrupted".
 */
const detailOf = (row: TimelineRow) => {
  if (row._tag === "TurnDivider") return `:${row.label}`
  return row._tag === "AssistantPart" ? `:${row.group.key}` : ""
}

/**
 * Compares by content, down through nested objects and arrays. The values must not contain
 * themselves, or the recursion wouldn't end.
 */
const isSame = (one: unknown, other: unknown): boolean => {
  if (Object.is(one, other)) return true
  if (typeof one !== "object" || typeof other !== "object" || !one || !other) return false
  const fields = Object.entries(one)
  const others = other as Readonly<Record<string, unknown>>
  // The count alone isn't enough: { a: undefined } and { b: 1 } have one field each, and the test
  // for the name tells them apart.
  return (
    fields.length === Object.keys(other).length &&
    fields.every(([name, value]) => name in others && isSame(value, others[name]))
  )
}

export const TimelineRow = {
  /** Stays the same for as long as the row exists. */
  key: (row: TimelineRow): string => `${names[row._tag]}:${row.userMessageID}${detailOf(row)}`,
  equals: (one: TimelineRow, other: TimelineRow): boolean => isSame(one, other),
}
