/**
 * What events look like. A subsystem defines each of its events once and lists them in an inventory:
 *
 *     export const Renamed = Event.define({
 *       type: "session.renamed",
 *       durable: { aggregate: "sessionID", version: 1 },
 *       schema: { sessionID: SessionID, title: Schema.String },
 *     })
 *     export const Definitions = Event.inventory(Renamed)
 */
import { Schema } from "effect"
import * as Identifier from "../identifier/Identifier.ts"
import { identifierSchema } from "../identifier/identifierSchema.ts"
import * as Location from "./Location.ts"
import { optionalOmitted } from "./optionalOmitted.ts"
import { readonlyMap } from "./readonlyMap.ts"

const EventID = identifierSchema("evt_", "Event.ID")

export const ID = Object.assign(EventID, { create: () => EventID.make(Identifier.ascending("event")) })
export type ID = typeof EventID.Type

/** What makes an event a durable one, stored in the history of its aggregate. */
export interface Durable {
  /** The field of the payload that names the aggregate. */
  readonly aggregate: string
  /** Counts the shapes that the payload has had. */
  readonly version: number
}

/** Where a stored event stands in the history of its aggregate. */
export const Position = Schema.Struct({ aggregateID: Schema.String, seq: Schema.Int, version: Schema.Int })

const envelope = <const Type extends string, Data extends Schema.Top>(type: Type, data: Data) =>
  Schema.Struct({
    id: EventID,
    metadata: optionalOmitted(Schema.Record(Schema.String, Schema.Unknown)),
    type: Schema.Literal(type),
    durable: optionalOmitted(Position),
    location: optionalOmitted(Location.Ref),
    data,
  }).annotate({ identifier: type })

/** A definition is the schema of its events as they travel, and knows what the event store needs. */
export type Definition = Schema.Codec<any, any> & {
  readonly type: string
  readonly durable?: Durable | undefined
  readonly data: Schema.Codec<any, any>
}
export type DurableDefinition = Definition & { readonly durable: Durable }

/** An event as it travels. */
export interface Envelope<D extends Definition = any> {
  readonly id: ID
  readonly metadata?: Readonly<Record<string, unknown>> | undefined
  readonly type: D["type"]
  /** Set once the event is committed. */
  readonly durable?: typeof Position.Type | undefined
  readonly location?: Location.Ref | undefined
  readonly data: D["data"]["Type"]
}

export type Committed = Envelope & { readonly durable: typeof Position.Type }

export const define = <
  const Type extends string,
  const Fields extends Schema.Struct.Fields,
  D extends Durable | undefined = undefined,
>({
  type,
  schema,
  durable,
}: {
  readonly type: Type
  readonly schema: Fields
  readonly durable?: D
}) => {
  const data = Schema.Struct(schema)
  const members = { type, data, ...(durable && { durable }) }
  return Object.assign(envelope(type, data), members as typeof members & { readonly durable: D })
}

export const inventory = <const Definitions extends ReadonlyArray<Definition>>(...definitions: Definitions) =>
  Object.freeze(definitions)

/** Names the shape of a payload for good. Stored events carry it in place of the plain type. */
export const versionedType = (type: string, version: number): string => `${type}.${version}`

/** The newest definition of each type. Two definitions of one type may differ in their version only. */
export const latest = <D extends Definition>(definitions: ReadonlyArray<D>): ReadonlyMap<string, D> => {
  const newest = new Map<string, D>()
  for (const definition of definitions) {
    const { type, durable } = definition
    const present = newest.get(type) ?? definition
    const isOtherVersion = durable && present.durable && durable.version !== present.durable.version
    if (present !== definition && !isOtherVersion) throw new Error(`Duplicate latest event definition for ${type}`)
    newest.set(type, isOtherVersion && present.durable.version > durable.version ? present : definition)
  }
  return readonlyMap(newest)
}

export const isDurable = <D extends Definition>(definition: D): definition is D & DurableDefinition =>
  definition.durable !== undefined

/** Every durable definition by its versioned type. */
export const durable = <D extends Definition>(
  definitions: ReadonlyArray<D>,
): ReadonlyMap<string, D & DurableDefinition> => {
  const versions = new Map<string, D & DurableDefinition>()
  for (const definition of definitions.filter(isDurable)) {
    const key = versionedType(definition.type, definition.durable.version)
    if (versions.has(key)) throw new Error(`Duplicate durable event definition for ${key}`)
    versions.set(key, definition)
  }
  return readonlyMap(versions)
}
