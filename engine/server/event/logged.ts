import { Effect } from "effect"

/** Notes when a client begins to follow events, and when it no longer does. */
export const logged = <A, E, R>(stream: string, response: Effect.Effect<A, E, R>) =>
  Effect.andThen(
    Effect.acquireRelease(Effect.logInfo(`${stream} connected`), () => Effect.logInfo(`${stream} disconnected`)),
    response,
  )
