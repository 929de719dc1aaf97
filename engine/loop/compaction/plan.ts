/** What a compaction works on: the older conversation without its earlier summaries, and how it goes on afterwards. */
import type { MessageID } from "../../foundation/identifier/MessageID.ts"
import type { Message, User, WithParts } from "../../session/record/Message.ts"
import type { CompactionPart } from "../../session/record/Part.ts"

type Messages = ReadonlyArray<WithParts>

export interface UserWithParts extends WithParts {
  readonly info: User
}

export const compactionIn = ({ parts }: WithParts): CompactionPart | undefined =>
  parts.find((part) => part.type === "compaction")

const isPrompt = (message: WithParts): message is UserWithParts =>
  message.info.role === "user" && !compactionIn(message)

const isComplete = (info: Message) =>
  info.role === "assistant" && info.summary === true && info.finish !== undefined && !info.error

const summaryText = ({ parts }: WithParts) =>
  parts
    .flatMap((part) => (part.type === "text" ? [part.text.trim()] : []))
    .filter((text) => text !== "")
    .join("\n\n")
    .trim()

export interface Plan {
  readonly request: UserWithParts
  readonly part: CompactionPart | undefined
  /** What the provider refused, or hasn't been asked yet. It comes after the summary, in the user's own words. */
  readonly replay: UserWithParts | undefined
  /** The latest prompt before the request, which the summary interrupts. */
  readonly prompt: User | undefined
  readonly history: Messages
  readonly previousSummary: string | undefined
}

export interface Circumstances {
  readonly messages: Messages
  /** The request for the summary. */
  readonly parentID: MessageID
  readonly auto: boolean
  readonly overflow: boolean
}

/** Nothing unless the request is a message of the user's side. */
export const planCompaction = ({ messages, parentID, auto, overflow }: Circumstances): Plan | undefined => {
  const position = messages.findLastIndex(({ info }) => info.id === parentID)
  const request = messages[position]
  if (request?.info.role !== "user") return undefined
  const part = compactionIn(request)

  const last = messages.slice(0, position).findLastIndex(isPrompt)
  const prompt = messages[last]
  const older = messages.slice(0, Math.max(last, 0))
  const isUnanswered = auto && !messages.slice(last + 1, position).some(({ info }) => info.role === "assistant")
  const isOpen = (overflow || isUnanswered) && older.some(isPrompt)
  const replay = isOpen && prompt && isPrompt(prompt) ? prompt : undefined
  const working = replay ? older : messages
  const whole = part && working.at(-1) === request ? working.slice(0, -1) : working

  const summaries = whole.filter(({ info }) => {
    const parent =
      info.role === "assistant" && isComplete(info) && whole.find((other) => other.info.id === info.parentID)
    return parent && parent.info.role === "user" && compactionIn(parent)
  })
  const covered = new Set<string>(
    summaries.flatMap(({ info }) => (info.role === "assistant" ? [info.id, info.parentID] : [])),
  )
  const lastSummary = summaries.at(-1)
  return {
    request: request as UserWithParts,
    part,
    replay,
    prompt: prompt?.info.role === "user" ? prompt.info : undefined,
    history: whole.filter(({ info }) => !covered.has(info.id)),
    previousSummary: (lastSummary && summaryText(lastSummary)) || undefined,
  }
}
