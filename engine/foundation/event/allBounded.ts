import { type Cause, Effect, Queue, Schema, type Scope, Stream } from "effect"
import type * as Event from "./Event.ts"
import type { Interface } from "./EventV2.ts"

/** A subscriber fell further behind than it has room for. */
export class SubscriberOverflow extends Schema.TaggedError<SubscriberOverflow>()("EventV2.SubscriberOverflow", {
  capacity: Schema.Int,
}) {}

/**
 * Subscribes to every event from now on, for as long as the scope lives. The subscriber has room for `capacity` events;
 * when it falls further behind, its stream fails, and nobody else's.
 */
export const allBounded = Effect.fnUntraced(function* (
  events: Interface,
  capacity: number,
): Effect.fn.Return<Stream.Stream<Event.Envelope, SubscriberOverflow>, never, Scope.Scope> {
  const room = yield* Queue.dropping<Event.Envelope, SubscriberOverflow | Cause.Done>(capacity)
  const keep = (event: Event.Envelope) =>
    Queue.offerUnsafe(room, event) ? Effect.void : Effect.fail(new SubscriberOverflow({ capacity }))
  yield* Stream.runForEach(events.all, keep).pipe(
    Effect.catch((overflow) => Queue.fail(room, overflow)),
    Effect.ensuring(Queue.end(room)),
    Effect.forkScoped({ startImmediately: true }),
  )
  return Stream.fromQueue(room)
})
