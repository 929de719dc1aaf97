import { Cause, Effect, Exit } from "effect"

/** Effects wrap what a promise threw in an error of their own. */
export const unwrap = (cause: unknown) => (Cause.isUnknownError(cause) ? cause.cause : cause)

/** Runs a promise whose rejections are defects, except those that `refine` knows as failures. */
export const refineRejection = <A, E>(
  evaluate: (signal: AbortSignal) => Promise<A>,
  refine: (cause: unknown) => E | undefined,
): Effect.Effect<A, E> =>
  Effect.tryPromise(evaluate).pipe(
    Effect.catch((failure): Exit.Exit<never, E> => {
      const cause = unwrap(unwrap(failure))
      const error = refine(cause)
      return error === undefined ? Exit.die(cause) : Exit.fail(error)
    }),
  )
