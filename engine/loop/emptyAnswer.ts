/*
 * Makes the assistant messages that stand for an answer before a model has written anything. Both
 * kinds share one skeleton, with no cost and no tokens, and differ in where their time comes from:
 * a new answer asks `messageTime` for it, an aborted one derives it from its question.
 */
import { Effect } from "effect"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as MessageError from "../foundation/MessageError.ts"
import type { Assistant, User } from "../session/record/Message.ts"
import { messageTime } from "../session/messageTime.ts"
import * as Session from "../session/Session.ts"

type Question = Pick<User, "id" | "sessionID">

const answerAt = Effect.fnUntraced(function* (
  created: number,
  { id: parentID, sessionID }: Question,
  agent: string,
  { providerID, modelID, variant }: User["model"],
): Effect.fn.Return<Assistant> {
  // The paths are those of the instance that runs this effect, not something stored with the
  // question.
  const { directory, worktree } = yield* InstanceState.context
  return {
    id: MessageID.ascending(),
    role: "assistant",
    parentID,
    sessionID,
    mode: agent,
    agent,
    variant,
    path: { cwd: directory, root: worktree },
    cost: 0,
    tokens: Session.EmptyTokens,
    modelID,
    providerID,
    time: { created },
  }
})

/** An answer of which nothing is written yet. */
export const emptyAnswer = (sessions: Session.Interface, question: Question, agent: string, model: User["model"]) =>
  Effect.flatMap(messageTime(sessions, question.sessionID), (created) => answerAt(created, question, agent, model))

/** That of a prompt that was stopped before anybody could answer it. It stands before whatever the user said later. */
export const abortedAnswer = Effect.fnUntraced(function* (question: User, agent: string, model: User["model"]) {
  // A question created at 1000 gets an answer created at 1001, however late this runs. `completed`
  // is the present, which can be much later.
  const answer = yield* answerAt(question.time.created + 1, question, agent, model)
  const error = new MessageError.AbortedError({ message: "Aborted" }).toObject()
  return { ...answer, error, time: { ...answer.time, completed: Date.now() } }
})
