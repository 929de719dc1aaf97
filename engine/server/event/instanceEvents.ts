/** What happens in one directory, from the moment when a client asks. Nothing is repeated for those who come later. */
import { Effect } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import type * as EventV2 from "../../foundation/event/EventV2.ts"
import { type GlobalEvent, GlobalBus } from "../../foundation/event/GlobalBus.ts"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import * as Feed from "./Feed.ts"
import { greet } from "./greet.ts"

interface Place {
  readonly directory: string
  readonly workspaceID: string | undefined
}

/** An event of no workspace in particular concerns all of them. */
const happenedIn = ({ directory, workspaceID }: Place, { location }: Event.Envelope) =>
  location?.directory === directory && (location.workspaceID === undefined || location.workspaceID === workspaceID)

/** One record for all who follow the directory, written once. */
const records = new WeakMap<Event.Envelope, object>()

const recordOf = (event: Event.Envelope) => {
  const record = records.get(event) ?? { id: event.id, type: event.type, properties: event.data }
  records.set(event, record)
  return record
}

const disposed = "server.instance.disposed"

/** Ends with the instance. */
export const instanceEvents = Effect.fnUntraced(function* (events: EventV2.Interface) {
  const directory = yield* InstanceState.directory
  const place = { directory, workspaceID: yield* InstanceState.workspaceID }
  const feed = yield* Feed.make()
  yield* greet(feed, (record) => record)
  const listener = (event: Event.Envelope) =>
    Effect.sync(() => {
      if (happenedIn(place, event)) feed.push(recordOf(event))
    })
  yield* Effect.asVoid(Effect.acquireRelease(events.listen(listener), (remove) => remove))

  const hear = ({ directory, payload }: GlobalEvent) => {
    if (directory !== place.directory || payload.type !== disposed) return
    feed.push({ id: payload.id, type: disposed, properties: payload.properties ?? {} })
    feed.end()
  }
  yield* Effect.acquireRelease(
    Effect.sync(() => GlobalBus.on("event", hear)),
    () => Effect.sync(() => GlobalBus.off("event", hear)),
  )
  return feed.response
})
