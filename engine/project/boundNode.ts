import { Effect, Layer } from "effect"
import * as Location from "../foundation/event/Location.ts"
import { makeLocationNode } from "../foundation/service/Node.ts"
import * as ProjectV2 from "./ProjectV2.ts"

/** Takes the place of the location's node in the graph of one location. */
export const boundNode = (ref: Location.Ref) =>
  makeLocationNode({
    service: Location.Service,
    layer: Layer.effect(
      Location.Service,
      Effect.gen(function* () {
        const { id, directory, vcs } = yield* (yield* ProjectV2.Service).resolve(ref.directory)
        return Location.Service.of({ ...ref, project: { id, directory }, ...(vcs && { vcs: { type: vcs.type } }) })
      }),
    ),
    deps: [ProjectV2.node],
  })
