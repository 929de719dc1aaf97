import { Effect, Stream } from "effect"
import type { QueryBuilder } from "../database/QueryBuilder.ts"
import type { Definitions } from "./DurableEvents.ts"
import { eventsAfter } from "./history.ts"
import type { WakeChannels } from "./WakeChannels.ts"

export interface Options {
  readonly db: QueryBuilder
  readonly definitions: Definitions
  readonly wakeChannels: WakeChannels
  readonly aggregateID: string
  readonly after?: number | undefined
  readonly beforeAggregateRead?: ((aggregateID: string) => Effect.Effect<void>) | undefined
}

/**
 * The history of an aggregate and what is committed later, each event once and in order. Every signal leads to a read
 * of all that follows the last event. The channel is open before the first read, and a commit signals only when it is
 * through, so nothing falls between two reads.
 */
export const durableStream = ({ db, definitions, wakeChannels, aggregateID, after = -1, ...options }: Options) =>
  Stream.unwrap(
    Effect.gen(function* () {
      const wakeChannel = yield* wakeChannels.open(aggregateID)
      let cursor = after
      const readOn = Effect.gen(function* () {
        yield* options.beforeAggregateRead?.(aggregateID) ?? Effect.void
        const events = yield* eventsAfter(db, definitions, aggregateID, cursor)
        cursor = events.at(-1)?.durable.seq ?? cursor
        return events
      })
      return Stream.fromQueue(wakeChannel).pipe(
        Stream.mapEffect(() => readOn),
        Stream.flattenIterable,
      )
    }),
  )
