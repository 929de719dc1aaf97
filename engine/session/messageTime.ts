import { Effect } from "effect"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import type * as Session from "./Session.ts"

const latest = new Map<SessionID, number>()

const newestStored = (sessions: Session.Interface, sessionID: SessionID) =>
  sessions.messages({ sessionID, limit: 1 }).pipe(
    Effect.map(([newest]) => newest?.info.time.created ?? 0),
    Effect.catchTag("NotFoundError", () => Effect.succeed(0)),
  )

/**
 * Now, for a new message. It is later than every other message of the session, so that a conversation keeps its order and an
 * answer comes after what it answers, even if the clock has been set back since. The moment after it stays free: a prompt
 * that was stopped gets its answer there.
 */
export const messageTime = Effect.fnUntraced(function* (sessions: Session.Interface, sessionID: SessionID) {
  const stored = latest.has(sessionID) ? 0 : yield* newestStored(sessions, sessionID)
  const time = Math.max(Date.now(), 2 + Math.max(stored, latest.get(sessionID) ?? 0))
  latest.set(sessionID, time)
  return time
})
