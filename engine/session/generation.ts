/**
 * A session belongs to the generation that its first prompt came through. Through both it would have two conversations, and
 * two agents in the same files.
 */
import { Effect } from "effect"
import type { QueryBuilder } from "../foundation/database/QueryBuilder.ts"

export type Generation = "first" | "next"

const lookUp = `SELECT CASE
    WHEN EXISTS (SELECT 1 FROM message WHERE session_id = ?1) THEN 'first'
    WHEN EXISTS (SELECT 1 FROM session_input WHERE session_id = ?1) THEN 'next'
  END AS generation`

/** Nothing until the first prompt. */
export const generationOf = (db: QueryBuilder, sessionID: string): Effect.Effect<Generation | undefined> =>
  Effect.orDie(
    Effect.map(
      db.get<{ readonly generation: Generation | null }>(lookUp, [sessionID]),
      (row) => row?.generation ?? undefined,
    ),
  )
