import type { SessionID } from "../foundation/identifier/SessionID.ts"
import * as KeyedMutex from "../foundation/lock/KeyedMutex.ts"

const conversations = KeyedMutex.makeUnsafe<SessionID>()

/**
 * Whoever adds a message to a conversation, with all its parts, or reads it to answer it, does so in turn: no prompt is
 * answered before its text is there, and none gets lost between two answers.
 */
export const inTurn = conversations.withLock
