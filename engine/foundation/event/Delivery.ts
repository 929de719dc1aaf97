/** Brings events to those who listen now: first the listeners, one after the other, then the subscribers. */
import { Cause, Effect, PubSub, Stream } from "effect"
import type * as Event from "./Event.ts"

export type Listener = (event: Event.Envelope) => Effect.Effect<void>

/** Calls listeners one after the other, then hands the event to the subscribers. */
export const make = Effect.gen(function* () {
  let listeners: ReadonlyArray<Listener> = []
  const everything = yield* PubSub.unbounded<Event.Envelope>()
  const channels = new Map<string, PubSub.PubSub<Event.Envelope>>()
  const channelOf = (type: string) =>
    Effect.map(PubSub.unbounded<Event.Envelope>(), (fresh) => {
      const channel = channels.get(type) ?? fresh
      channels.set(type, channel)
      return channel
    })
  yield* Effect.addFinalizer(() => Effect.forEach([everything, ...channels.values()], PubSub.shutdown))

  const logFailure =
    (event: Event.Envelope) =>
    (cause: Cause.Cause<never>): Effect.Effect<void> =>
      Cause.hasInterrupts(cause)
        ? Effect.failCause(cause)
        : Effect.logError("Event listener failed", { eventID: event.id, eventType: event.type }, cause)

  return {
    all: Stream.fromPubSub(everything),
    subscribe: (type: string) => Stream.unwrap(Effect.map(channelOf(type), Stream.fromPubSub)),
    listen: (listener: Listener) =>
      Effect.sync(() => {
        const registered: Listener = (event) => listener(event)
        listeners = [...listeners, registered]
        return Effect.sync(() => {
          listeners = listeners.filter((other) => other !== registered)
        })
      }),
    notify: Effect.fnUntraced(function* (event: Event.Envelope) {
      for (const listener of listeners) {
        const heard = Effect.suspend(() => listener(event))
        yield* event.durable ? Effect.catchCause(heard, logFailure(event)) : heard
      }
      const channel = channels.get(event.type)
      if (channel) yield* PubSub.publish(channel, event)
      yield* PubSub.publish(everything, event)
    }),
  }
})
