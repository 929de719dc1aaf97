/*
 * Works in rounds: running jobs tied to a known session are cancelled, then the sessions they name
 * become known, until a round finds no more.
 */
import { Effect } from "effect"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import type * as BackgroundJob from "./BackgroundJob.ts"

/** Cancels the jobs of a session and of all the sessions that they started. */
export const cancelBackgroundJobs = Effect.fn("SessionRunState.cancelBackgroundJobs")(function* (
  jobs: BackgroundJob.Interface,
  sessionID: SessionID,
) {
  const sessions = new Set<unknown>([sessionID])
  let left = (yield* jobs.list()).filter(({ status }) => status === "running")
  const belongs = ({ id, metadata }: BackgroundJob.Info) =>
    [id, metadata?.["sessionId"], metadata?.["parentSessionId"]].some((session) => sessions.has(session))
  while (left.some(belongs)) {
    const found = left.filter(belongs)
    left = left.filter((job) => !found.includes(job))
    yield* Effect.forEach(found, ({ id }) => jobs.cancel(id), { concurrency: "unbounded", discard: true })
    // The fallback keeps undefined out of the set. Otherwise every job that lacks one of the two
    // metadata keys would seem to belong.
    for (const { id, metadata } of found) sessions.add(id).add(metadata?.["sessionId"] ?? id)
  }
})
