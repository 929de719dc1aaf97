/** For services that keep something for each directory and publish events that nobody stores. */
import { Effect } from "effect"
import * as Database from "../../foundation/database/Database.ts"
import * as DurableEvents from "../../foundation/event/DurableEvents.ts"
import * as EventV2Bridge from "../../foundation/event/EventV2Bridge.ts"
import { InstanceRef } from "../../foundation/instance/InstanceRef.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"

export const withEvents = <const Nodes extends ReadonlyArray<LayerNode.Any>>(
  nodes: Nodes,
  ...replacements: ReadonlyArray<LayerNode.Replacement>
) =>
  LayerNode.compile(LayerNode.group([EventV2Bridge.node, ...nodes]), [
    [Database.node, Database.layerFromPath(":memory:")],
    [DurableEvents.node, DurableEvents.layerOf([])],
    ...replacements,
  ])

let directories = 0

/** Runs in a directory that nobody else uses. */
export const inDirectory = <A, E, R>(effect: Effect.Effect<A, E, R>) => {
  const directory = `/project/${directories++}`
  return Effect.provideService(effect, InstanceRef, { directory, worktree: "/", project: { id: "p", worktree: "/" } })
}
