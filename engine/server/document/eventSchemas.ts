/** The records of the event streams, as the published document shows them. */
import { Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import { InstanceDisposed, Latest } from "../event/eventManifest.ts"

const { Finite, Literal, String, Struct, Union, optional } = Schema

const record = ({ type, data }: Event.Definition) =>
  Struct({ id: Event.ID, type: Literal(type), properties: data }).annotate({ identifier: `Event.${type}` })

const records = [...Latest.values(), InstanceDisposed].map(record)

export const EventRecord = Union(records).annotate({ identifier: "Event" })

/** The same events as the newer routes send them. */
export const V2EventRecord = Union([...Latest.values()]).annotate({ identifier: "V2Event" })

/** A stored event once more, in the form in which another engine can take it over. */
const sync = ({ type, durable, data }: Event.DurableDefinition) =>
  Struct({
    type: Literal("sync"),
    id: Event.ID,
    syncEvent: Struct({
      type: Literal(Event.versionedType(type, durable.version)),
      id: Event.ID,
      seq: Finite,
      aggregateID: String,
      data,
    }),
  }).annotate({ identifier: `SyncEvent.${type}` })

export const GlobalEventRecord = Struct({
  /** Nothing where it happened to the stream itself. */
  directory: optional(String),
  project: optional(String),
  workspace: optional(String),
  payload: Union([...records, ...[...Latest.values()].filter(Event.isDurable).map(sync)]),
}).annotate({ identifier: "GlobalEvent" })
