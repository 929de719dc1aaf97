import { Effect } from "effect"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import * as KeyedMutex from "../foundation/lock/KeyedMutex.ts"

const queues = KeyedMutex.makeUnsafe<SessionID>()

/** How many messages of a session plugins hear of at this moment: they can add one while they hear of another. */
const heard = new Map<SessionID, number>()

const count = (sessionID: SessionID, change: 1 | -1) =>
  Effect.sync(() => {
    const now = (heard.get(sessionID) ?? 0) + change
    if (now === 0) heard.delete(sessionID)
    else heard.set(sessionID, now)
  })

/** A session's messages are made in the order of their requests, however long the pictures of one take. */
export const inOrder =
  (sessionID: SessionID) =>
  <A, E, R>(work: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> =>
    Effect.suspend(() => (heard.has(sessionID) ? work : queues.withLock(sessionID)(work)))

/**
 * Whatever comes while plugins hear of a message may come from one of them, which waits for it: that would wait for itself
 * if it kept the order.
 */
export const whileHeard =
  (sessionID: SessionID) =>
  <A, E, R>(hook: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> =>
    Effect.acquireUseRelease(
      count(sessionID, 1),
      () => hook,
      () => count(sessionID, -1),
    )
