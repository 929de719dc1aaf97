/** Decides from a conversation what the loop does next. */
import type { Assistant, User, WithParts } from "../session/record/Message.ts"
import type { CompactionPart, Part, SubtaskPart, ToolPart } from "../session/record/Part.ts"
import { isChronologicallyAfter, latest } from "../session/message/latest.ts"

/** What a call left that was broken off. Nobody waits for its result. */
const isLeftover = ({ state }: ToolPart) => state.status === "error" && state.metadata?.["interrupted"] === true

const toolsIn = (parts: ReadonlyArray<Part>) => parts.filter((part) => part.type === "tool")

export const leftovers = (parts: ReadonlyArray<Part>): ReadonlyArray<ToolPart> => toolsIn(parts).filter(isLeftover)

/** Results of the engine's own tools are still to be read by the model. */
const awaitsModel = (parts: ReadonlyArray<Part>) =>
  toolsIn(parts).some((part) => !part.metadata?.["providerExecuted"] && !isLeftover(part))

/** The model wants to go on once it has read what its tools gave. Without a call there is nothing to wait for. */
const wantsMore = ({ finish }: Assistant, parts: ReadonlyArray<Part>) =>
  finish === "tool-calls" && toolsIn(parts).length > 0

export interface Situation {
  /** What is to be answered. */
  readonly user: User
  /** The last answer, if it is one to this message and nothing is left to do. */
  readonly answer: WithParts | undefined
  /** What the user or the loop asked for besides an answer. */
  readonly task: CompactionPart | SubtaskPart | undefined
  readonly finished: Assistant | undefined
}

export const assess = (history: ReadonlyArray<WithParts>): Situation | undefined => {
  const { user, assistant, finished, tasks } = latest(history)
  if (!user) return undefined
  const answer = history.find(({ info }) => info.id === assistant?.id)
  const isComplete =
    assistant?.finish !== undefined &&
    !wantsMore(assistant, answer?.parts ?? []) &&
    !awaitsModel(answer?.parts ?? []) &&
    isChronologicallyAfter(assistant, user)
  return {
    user,
    answer: isComplete ? answer : undefined,
    // The summary that an older prompt needed is of no use to this one.
    task: tasks.findLast(({ type, messageID }) => type === "subtask" || messageID === user.id),
    finished,
  }
}
