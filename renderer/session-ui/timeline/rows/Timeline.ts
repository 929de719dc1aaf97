/*
 * Groups a session's messages into turns, each a user's message with its answers, and turns these
 * into a flat list of rows in display order. Messages the session lists come first, then projected
 * ones that are new enough, and the last turn counts as active. The session's status affects that
 * turn alone: it decides on the thinking and retry rows and holds back the summary of changes.
 * Parts are filtered before they are grouped, so hidden ones leave no rows.
 */
import type { AssistantMessage, Message, Part, SessionStatus, UserMessage } from "@vantelo/engine/client/operations"
import { groupParts, type PartGroup } from "./groupParts.ts"
import { MessageComment } from "./MessageComment.ts"
import { reasoningHeading } from "./reasoningHeading.ts"
import { renderable } from "./renderable.ts"
import type { TimelineRow } from "./TimelineRow.ts"
import { uniqueSummaryDiffs } from "./uniqueSummaryDiffs.ts"
import { unwrapErrorMessage } from "./unwrapErrorMessage.ts"

type GetParts = (messageID: string) => readonly Part[]
type StatusType = SessionStatus["type"]

interface MessageEntry {
  readonly id: string
  /** Only "shell", a command of the user, is treated apart. */
  readonly type: string
}

interface Turn {
  readonly user: UserMessage
  readonly assistants: AssistantMessage[]
}

interface SessionRows {
  /** The user's message that is being answered, or was answered last. */
  readonly activeMessageID: string | undefined
  readonly rows: readonly TimelineRow[]
}

const aborted = "MessageAbortedError"

/** The turns in the order in which the messages name them. */
const turnsOf = (messages: readonly MessageEntry[], getMessage: (id: string) => Message | undefined) => {
  // The order of the turns is the order of insertion. Setting a key again replaces the turn but
  // keeps its place.
  const turns = new Map<string, Turn>()
  const begin = (user: UserMessage, assistants: AssistantMessage[] = []) => turns.set(user.id, { user, assistants })
  // An answer may be listed before its question, so it can open the turn itself. If its parent
  // isn't a known user message, there is no turn and the answer is left out.
  const ownerOf = ({ parentID }: AssistantMessage) => {
    const user = getMessage(parentID)
    if (!turns.has(parentID) && user?.role === "user") begin(user)
    return turns.get(parentID)
  }
  for (const { id, type } of messages) {
    const message = getMessage(id)
    if (message?.role === "assistant") ownerOf(message)?.assistants.push(message)
    if (message?.role !== "user") continue
    // The answer to a shell command is looked up by an ID made from the command's own: "msg_1"
    // leads to "msg_1:assistant".
    const answer = type === "shell" ? getMessage(`${id}:assistant`) : undefined
    // A turn that an answer has opened already must not begin again here, or the answers collected
    // so far would be lost.
    if (type === "shell") begin(message, answer?.role === "assistant" ? [answer] : [])
    else if (!turns.has(id)) begin(message)
  }
  return turns
}

const constructSessionMessageRows = (
  messages: readonly MessageEntry[],
  getMessage: (id: string) => Message | undefined,
  getMessageParts: GetParts,
  showReasoning: boolean,
  status: StatusType,
  inlineComments: boolean,
  projectedUserMessages: readonly UserMessage[],
): SessionRows => {
  const turns = turnsOf(messages, getMessage)
  // Identifiers begin anew every 795 days, so only times tell what is newer.
  const latest = [...turns.values()].at(-1)?.user.time.created ?? 0
  // With the last listed turn created at 5000, a projected message from 4000 is skipped and one
  // from 5000 is added. The limit is fixed before the loop, so projected messages don't shut out
  // one another.
  for (const user of projectedUserMessages) {
    if (!turns.has(user.id) && user.time.created >= latest) turns.set(user.id, { user, assistants: [] })
  }
  const all = [...turns.values()]
  const activeMessageID = all.at(-1)?.user.id
  const rows = all.flatMap(({ user, assistants }, index) => {
    const isActive = user.id === activeMessageID
    return constructMessageRows(
      user,
      getMessageParts,
      assistants,
      index,
      showReasoning,
      status,
      isActive,
      inlineComments,
    )
  })
  return { activeMessageID, rows }
}

const constructMessageRows = (
  userMessage: UserMessage,
  getMessageParts: GetParts,
  assistantMessages: readonly AssistantMessage[],
  index: number,
  showReasoning: boolean,
  status: StatusType,
  isActive: boolean,
  inlineComments: boolean,
): readonly TimelineRow[] => {
  const userMessageID = userMessage.id
  const userParts = getMessageParts(userMessageID)
  const hasComments = userParts.some((part) => MessageComment.fromPart(part))
  const isCompacted = userParts.some(({ type }) => type === "compaction")
  const shown = shownParts(assistantMessages, getMessageParts, showReasoning)
  // The index of the stopped message, or -1 for none. A compacted turn counts as not interrupted,
  // so it gets just the compaction divider.
  const interruption = isCompacted ? -1 : assistantMessages.findIndex(({ error }) => error?.name === aborted)
  const error = errorOf(assistantMessages)
  const diffs = uniqueSummaryDiffs(userMessage.summary?.diffs)

  // The order of the pushes below is the order on the screen.
  const rows: TimelineRow[] = []
  if (index > 0) rows.push({ _tag: "TurnGap", userMessageID })
  if (hasComments && !inlineComments) rows.push({ _tag: "CommentStrip", userMessageID })
  rows.push({ _tag: "UserMessage", userMessageID, anchor: inlineComments || !hasComments })
  if (isCompacted) rows.push({ _tag: "TurnDivider", userMessageID, label: "compaction" })
  rows.push(...answerRows(userMessageID, shown, interruption))
  // With reasoning hidden, the thinking row stays for as long as the turn is busy, even below
  // parts of the answer. With reasoning shown, the first visible part replaces it.
  const isSilent = !showReasoning || shown.length === 0
  if (isActive && status === "busy" && !error && isSilent) {
    rows.push({ _tag: "Thinking", userMessageID, ...headingOf(assistantMessages, getMessageParts) })
  }
  if (isActive && status === "retry") rows.push({ _tag: "Retry", userMessageID })
  // The active turn's changes wait until the session is idle, as they may still grow. Earlier
  // turns show theirs whatever the status.
  if (diffs.length > 0 && (status === "idle" || !isActive)) rows.push({ _tag: "DiffSummary", userMessageID, diffs })
  if (error) rows.push({ _tag: "Error", userMessageID, text: errorText(error) })
  return rows
}

interface ShownPart {
  readonly messageID: string
  /** Of its message among those of the turn. */
  readonly position: number
  readonly part: Part
}

const shownParts = (
  messages: readonly AssistantMessage[],
  getMessageParts: GetParts,
  showReasoning: boolean,
): readonly ShownPart[] =>
  messages.flatMap(({ id: messageID }, position) =>
    getMessageParts(messageID)
      .filter((part) => renderable(part, showReasoning))
      .map((part) => ({ messageID, position, part })),
  )

/** The parts of the answer, divided where the user has stopped it. */
const answerRows = (
  userMessageID: string,
  shown: readonly ShownPart[],
  interruption: number,
): readonly TimelineRow[] => {
  const partRow = (group: PartGroup, previousAssistantPart: boolean): TimelineRow => ({
    _tag: "AssistantPart",
    userMessageID,
    group,
    previousAssistantPart,
  })
  // Without an interruption the whole answer is grouped at once, and just its first row has no
  // part before it.
  if (interruption < 0) return groupParts(shown).map((group, index) => partRow(group, index > 0))
  // The parts are divided before grouping, so that no group reaches across the divider. An
  // interruption at 1 puts messages 0 and 1 before it and message 2 after it.
  const before = groupParts(shown.filter(({ position }) => position <= interruption))
  const after = groupParts(shown.filter(({ position }) => position > interruption))
  // The rows behind the divider count on from those before it: if none came before, the first one
  // after it still has no previous part.
  return [
    ...before.map((group, index) => partRow(group, index > 0)),
    { _tag: "TurnDivider", userMessageID, label: "interrupted" },
    ...after.map((group, index) => partRow(group, before.length + index > 0)),
  ]
}

/** What went wrong earlier in the turn was overcome, and a stop is no error. */
const errorOf = (messages: readonly AssistantMessage[]) => {
  // The last message alone decides, so an error that a later message followed isn't shown.
  const error = messages.at(-1)?.error
  return error?.name === aborted ? undefined : error
}

const errorText = ({ data }: { readonly data?: unknown }) => {
  // The shape of the data isn't known here. A missing message becomes an empty text, and one that
  // is no string is converted.
  const message = (data as { readonly message?: unknown } | undefined)?.message
  return unwrapErrorMessage(typeof message === "string" ? message : String(message ?? ""))
}

/**
 * Takes the first heading found in the order of the turn. Without one, the empty object leaves the
 * field out of the row when it is spread.
 */
const headingOf = (messages: readonly AssistantMessage[], getMessageParts: GetParts) => {
  for (const { id } of messages) {
    for (const part of getMessageParts(id)) {
      const heading = part.type === "reasoning" && part.text && reasoningHeading(part.text)
      if (heading) return { reasoningHeading: heading }
    }
  }
  return {}
}

/** Turns a session's messages into the rows that show them. A view rebuilds them on every change. */
export const Timeline = { constructSessionMessageRows, constructMessageRows }
