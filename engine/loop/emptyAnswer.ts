import { Effect } from "effect"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import type { Assistant, User } from "../session/record/Message.ts"
import { messageTime } from "../session/messageTime.ts"
import * as Session from "../session/Session.ts"

/** An answer of which nothing is written yet. */
export const emptyAnswer = Effect.fnUntraced(function* (
  sessions: Session.Interface,
  { id: parentID, sessionID }: Pick<User, "id" | "sessionID">,
  agent: string,
  { providerID, modelID, variant }: User["model"],
): Effect.fn.Return<Assistant> {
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
    time: { created: yield* messageTime(sessions, sessionID) },
  }
})
