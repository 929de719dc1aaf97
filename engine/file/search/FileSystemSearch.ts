/** Finds files of a location by some letters of their paths or by pattern, and lines by regular expression. */
import { Context, Effect, Layer } from "effect"
import { Flag } from "../../foundation/environment/Flag.ts"
import * as Location from "../../foundation/event/Location.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import type { Entry, FindInput, GlobInput, GrepInput, Match } from "../FileSystemMatch.ts"
import * as Ripgrep from "../ripgrep/Ripgrep.ts"
import { indexLibrary, type IndexLibrary } from "./FileIndex.ts"
import { makeIndexSearch } from "./indexSearch.ts"
import { makeRipgrepSearch } from "./ripgrepSearch.ts"

/** What can't be searched is a defect: a folder that is missing, an expression that is none. */
export interface Interface {
  /** The best match first, 50 at most unless a limit is given. */
  readonly find: (input: FindInput) => Effect.Effect<ReadonlyArray<Entry>>
  readonly glob: (input: GlobInput) => Effect.Effect<ReadonlyArray<Entry>>
  readonly grep: (input: GrepInput) => Effect.Effect<ReadonlyArray<Match>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/FileSystem/Search") {}

export const ripgrepLayer = Layer.effect(Service, makeRipgrepSearch)

export const fffLayer = (library: IndexLibrary) => Layer.effect(Service, makeIndexSearch(library))

export const locationLayer = Layer.unwrap(
  Effect.gen(function* () {
    const library = Flag.TESSARET_DISABLE_FFF ? undefined : yield* indexLibrary
    return library ? fffLayer(library) : ripgrepLayer
  }),
)

export const node = makeLocationNode({
  service: Service,
  layer: locationLayer,
  deps: [FSUtil.node, Location.node, Ripgrep.node],
})

export const use = serviceUse(Service)
