/**
 * The configuration of a location as a list: nothing is merged, and whoever reads it decides what a later entry does to an
 * earlier one. It is read when the location's services are built.
 *
 *     const model = ConfigV2.latest(yield* config.entries(), "model")
 */
import { Context, type Effect } from "effect"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import type { Info } from "./document/ConfigV2.ts"

export { Info } from "./document/ConfigV2.ts"

export interface Document {
  readonly type: "document"
  /** Absent where the document is no file. */
  readonly path?: string
  readonly info: Info
}

/** Here, agents, commands, skills and plugins lie in files of their own. */
export interface Directory {
  readonly type: "directory"
  readonly path: string
}

export type Entry = Document | Directory

/** A document that can't be read. What it forbids is unknown, so agents ask for everything until it is mended. */
export interface Fault {
  readonly source: string
  readonly message: string
}

export interface Interface {
  /** Later ones win. */
  readonly entries: () => Effect.Effect<ReadonlyArray<Entry>>
  readonly faults: () => Effect.Effect<ReadonlyArray<Fault>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Config") {}

export const use = serviceUse(Service)

/** What the last document that has the key says. */
export const latest = <Key extends keyof Info>(entries: ReadonlyArray<Entry>, key: Key): Info[Key] | undefined =>
  entries.findLast((entry): entry is Document => entry.type === "document" && entry.info[key] !== undefined)?.info[key]
