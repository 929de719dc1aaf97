/** What each session of a directory does at this moment. */
import { Context, Effect, Layer, Schema } from "effect"
import * as Event from "../foundation/event/Event.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { NonNegativeInt } from "../foundation/wholeNumbers.ts"

/**
 * Hides the global `String` throughout this module: here the name is a schema and can't convert a
 * value.
 */
const { String } = Schema

/** The model is asked again after a failure. */
const Retry = Schema.Struct({
  type: Schema.Literal("retry"),
  attempt: NonNegativeInt,
  /** Why, in words for the user. */
  message: String,
  /** What the user can do about it. */
  action: optionalOmitted(
    Schema.Struct({
      reason: String,
      provider: String,
      title: String,
      message: String,
      label: String,
      link: optionalOmitted(String),
    }),
  ),
  /** When, in milliseconds since the Unix epoch. */
  next: NonNegativeInt,
})

/**
 * `type` tells the three apart, and only a retry carries more than that. `get` makes up the idle
 * one itself, so a variant that gains a required field there must gain it in `get` too.
 */
export const Info = Schema.Union([
  Schema.Struct({ type: Schema.Literal("idle") }),
  Retry,
  Schema.Struct({ type: Schema.Literal("busy") }),
]).annotate({ identifier: "SessionStatus" })
export type Info = typeof Info.Type

/**
 * Carries every change, the one to idle included, so a listener can follow a session by this event
 * alone.
 */
export const Status = Event.define({ type: "session.status", schema: { sessionID: SessionID, status: Info } })

/** A turn has ended. */
export const Idle = Event.define({ type: "session.idle", schema: { sessionID: SessionID } })

export const Definitions = Event.inventory(Status, Idle)

export interface Interface {
  /**
   * Has an answer for every identifier: a session that was never set counts as idle.
   */
  readonly get: (sessionID: SessionID) => Effect.Effect<Info>
  /** Those that aren't idle. */
  readonly list: () => Effect.Effect<ReadonlyMap<SessionID, Info>>
  /**
   * Publishes on each call, even if the status is the same as before, since nothing compares the
   * two.
   */
  readonly set: (sessionID: SessionID, status: Info) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SessionStatus") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const events = yield* EventV2Bridge.Service
    // Holds only sessions that are busy or waiting to retry. Absence stands for idle.
    const state = yield* InstanceState.make(() => Effect.sync(() => new Map<SessionID, Info>()))
    // `list` hands out a new map each time, so what a caller holds doesn't change with later calls
    // of `set`.
    return Service.of({
      get: Effect.fn("SessionStatus.get")((sessionID) =>
        InstanceState.use(state, (statuses) => statuses.get(sessionID) ?? { type: "idle" }),
      ),
      list: Effect.fn("SessionStatus.list")(() => InstanceState.use(state, (statuses) => new Map(statuses))),
      // Whoever hears of a status finds it here already.
      set: Effect.fn("SessionStatus.set")(function* (sessionID, status) {
        const statuses = yield* InstanceState.get(state)
        // Deleting instead of storing keeps finished sessions from piling up and spares `list` a
        // filter.
        if (status.type === "idle") statuses.delete(sessionID)
        else statuses.set(sessionID, status)
        yield* events.publish(Status, { sessionID, status })
        // Going idle is told twice, first as a status and then as the end of a turn. A session
        // that goes busy, then idle, publishes Status, Status, Idle.
        if (status.type === "idle") yield* events.publish(Idle, { sessionID })
      }),
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [EventV2Bridge.node] })

export const use = serviceUse(Service)
