import { assert, describe, it } from "@effect/vitest"
import { Effect, Layer, Schema } from "effect"
import * as Database from "../database/Database.ts"
import { AbsolutePath } from "../database/storedPath.ts"
import { InstanceRef, WorkspaceRef } from "../instance/InstanceRef.ts"
import * as DurableEvents from "./DurableEvents.ts"
import * as Event from "./Event.ts"
import * as EventV2 from "./EventV2.ts"
import * as EventV2Bridge from "./EventV2Bridge.ts"
import { GlobalBus, type GlobalEvent } from "./GlobalBus.ts"

const Noted = Event.define({ type: "test.noted", schema: { listID: Schema.String } })
const Stored = Event.define({
  type: "test.stored",
  schema: { listID: Schema.String },
  durable: { aggregate: "listID", version: 3 },
})
const data = { listID: "list" }

const inInstance = Effect.provideService(InstanceRef, {
  directory: "/repository/packages/one",
  worktree: "/repository",
  project: { id: "project", worktree: "/elsewhere" },
})
const elsewhere = { location: { directory: AbsolutePath.make("/other") } }

/** Runs the effect beside a fresh event store and gives what the whole process heard meanwhile. */
const heardDuring = <A>(effect: Effect.Effect<A, never, EventV2.Service | EventV2Bridge.Service>) =>
  Effect.gen(function* () {
    const heard: Array<GlobalEvent> = []
    const listener = (event: GlobalEvent) => void heard.push(event)
    GlobalBus.on("event", listener)
    const published = yield* Effect.ensuring(
      effect,
      Effect.sync(() => GlobalBus.off("event", listener)),
    )
    return { heard, published }
  }).pipe(
    Effect.provide(
      EventV2Bridge.layer.pipe(
        Layer.provideMerge(EventV2.layer),
        Layer.provide([DurableEvents.layerOf([Stored]), Database.layerFromPath(":memory:")]),
      ),
    ),
  )

describe("the event bridge", () => {
  it.effect("says where an event happened, unless its publisher knows better", () =>
    Effect.gen(function* () {
      const place = {
        directory: "/repository/packages/one",
        project: { id: "project", directory: "/repository" },
      }
      const locations = yield* heardDuring(
        Effect.all([
          EventV2Bridge.use.publish(Noted, data),
          inInstance(EventV2Bridge.use.publish(Noted, data)),
          inInstance(Effect.provideService(EventV2Bridge.use.publish(Noted, data), WorkspaceRef, "wrk_1")),
          inInstance(EventV2Bridge.use.publish(Noted, data, elsewhere)),
        ]),
      )
      assert.deepStrictEqual(
        locations.published.map(({ location }): unknown => location),
        [undefined, place, { ...place, workspaceID: "wrk_1" }, elsewhere.location],
      )
    }),
  )

  it.effect("tells the process of every event, and of stored ones so that another engine can replay them", () =>
    Effect.gen(function* () {
      const { heard, published } = yield* heardDuring(
        Effect.all([
          EventV2Bridge.use.publish(Noted, data),
          inInstance(EventV2.use.publish(Noted, data, elsewhere)),
          inInstance(Effect.provideService(EventV2Bridge.use.publish(Stored, data), WorkspaceRef, "wrk_1")),
        ]),
      )
      const [outside, direct, stored] = published.map(({ id }) => id)
      const origin = { directory: "/repository/packages/one", project: "project", workspace: "wrk_1" }
      const syncEvent = { id: stored, type: "test.stored.3", seq: 0, aggregateID: "list", data }
      assert.deepStrictEqual<unknown>(heard, [
        { payload: { id: outside, type: "test.noted", properties: data } },
        { directory: "/other", project: "project", payload: { id: direct, type: "test.noted", properties: data } },
        { ...origin, payload: { id: stored, type: "test.stored", properties: data } },
        { ...origin, payload: { id: stored, type: "sync", syncEvent } },
      ])
    }),
  )
})
