import { Effect } from "effect"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import * as KeyedMutex from "../foundation/lock/KeyedMutex.ts"

const queues = KeyedMutex.makeUnsafe<SessionID>()
const heard = new Set<SessionID>()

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
      Effect.sync(() => heard.add(sessionID)),
      () => hook,
      () => Effect.sync(() => heard.delete(sessionID)),
    )
