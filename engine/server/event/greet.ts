import { Effect } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import { ServerLife } from "./ServerLife.ts"
import type { Feed } from "./Feed.ts"

const heartbeat = 10_000

/**
 * Opens a stream: its first record says that from now on nothing is missed, and further ones show in quiet times that the
 * server is there. It ends when the server stops.
 */
export const greet = Effect.fnUntraced(function* (feed: Feed, form: (record: object) => object) {
  const say = (type: string) => feed.push(form({ id: Event.ID.create(), type, properties: {} }))
  yield* Effect.acquireRelease(
    Effect.sync(() => {
      say("server.connected")
      return setInterval(() => say("server.heartbeat"), heartbeat).unref()
    }),
    (beats) => Effect.sync(() => clearInterval(beats)),
  )
  const life = yield* ServerLife
  yield* Effect.acquireRelease(
    Effect.sync(() => life.beforeStop(feed.end)),
    (forget) => Effect.sync(forget),
  )
})
