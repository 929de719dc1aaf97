/**
 * When each request came, by its place among all others. A stop reaches what came before it, however far that has got: a
 * folder may still be opening for a prompt, or its pictures be on their way.
 */
import { Context, Effect, Predicate } from "effect"

let latest = 0

const next = Effect.sync(() => ++latest)

const Arrival = Context.Reference<number | undefined>("@tessaret/Arrival", { defaultValue: () => undefined })

/** Whatever the work asks for came at this moment. */
export const arriving = <A, E, R>(work: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> =>
  Effect.flatMap(next, (place) => Effect.provideService(work, Arrival, place))

/** The same for work that no request asked for. */
export const arrivingOnce = <A, E, R>(work: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> =>
  Effect.flatMap(Arrival, (place) => (place === undefined ? arriving(work) : work))

/** That of the current request, or else this moment. */
export const arrival: Effect.Effect<number> = Effect.filterOrElse(Arrival, Predicate.isNotUndefined, () => next)
