/** What happens anywhere in the engine. Other engines keep their copies of sessions up to date with it. */
import { Effect } from "effect"
import { type GlobalEvent, GlobalBus } from "../../foundation/event/GlobalBus.ts"
import * as Feed from "./Feed.ts"
import { greet } from "./greet.ts"

export const globalEvents = Effect.gen(function* () {
  const feed = yield* Feed.make()
  yield* greet(feed, (payload) => ({ payload }))
  const hear = (event: GlobalEvent) => feed.push(event)
  yield* Effect.acquireRelease(
    Effect.sync(() => GlobalBus.on("event", hear)),
    () => Effect.sync(() => GlobalBus.off("event", hear)),
  )
  return feed.response
})
