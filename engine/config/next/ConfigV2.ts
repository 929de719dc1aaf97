/**
 * The configuration of a location as a list: nothing is merged, and whoever reads it decides what a later entry does to an
 * earlier one. It is read when the location's services are built.
 *
 *     const model = ConfigV2.latest(yield* config.entries(), "model")
 */
import { Context, Effect, Layer } from "effect"
import * as Auth from "../../foundation/credential/Auth.ts"
import * as Global from "../../foundation/environment/Global.ts"
import * as Location from "../../foundation/event/Location.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { httpClient } from "../../foundation/service/LayerNodePlatform.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as Account from "../Account.ts"
import type * as ConfigPolicy from "../document/ConfigPolicy.ts"
import * as Policy from "../Policy.ts"
import type { Info } from "./document/ConfigV2.ts"
import { type Entry, type Found, loadEntries } from "./loadEntries.ts"
import type { Fault } from "./readDocument.ts"

export { Info } from "./document/ConfigV2.ts"
export type { Directory, Document, Entry } from "./loadEntries.ts"
export type { Fault } from "./readDocument.ts"

export interface Interface {
  /** Later ones win. */
  readonly entries: () => Effect.Effect<ReadonlyArray<Entry>>
  /** What can't be read of the documents. It may have forbidden something, so agents ask for everything until it is mended. */
  readonly faults: () => Effect.Effect<ReadonlyArray<Fault>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Config") {}

/** What the last document that has the key says. */
export const latest = <Key extends keyof Info>(entries: ReadonlyArray<Entry>, key: Key): Info[Key] | undefined =>
  entries.findLast((entry) => entry.type === "document" && entry.info[key] !== undefined)?.info?.[key]

const policiesOf = ({ entry }: Found): ReadonlyArray<ConfigPolicy.Statement> => entry.info?.experimental?.policies ?? []

/** The last statement decides: a project can't allow what its user forbids, nor the user what is imposed on everybody. */
const policiesIn = (found: ReadonlyArray<Found>) => [
  ...found
    .filter(({ isImposed }) => !isImposed)
    .toReversed()
    .flatMap(policiesOf),
  ...found.filter(({ isImposed }) => isImposed).flatMap(policiesOf),
]

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const policy = yield* Policy.Service
    const found = yield* loadEntries(yield* Location.Service)
    const entries = found.map(({ entry }) => entry)
    const faults = found.flatMap(({ faults }) => faults)
    yield* policy.load(policiesIn(found))
    yield* Effect.forEach(faults, (fault) => Effect.logError("wrong configuration", fault.toObject()))
    return Service.of({
      entries: Effect.fn("Config.entries")(() => Effect.succeed(entries)),
      faults: Effect.fn("Config.faults")(() => Effect.succeed(faults)),
    })
  }),
)

export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [FSUtil.node, Global.node, Auth.node, Account.node, httpClient, Location.node, Policy.node],
})

export const use = serviceUse(Service)
