/** The directory, the system and the date. */
import { Effect, Layer, Schema } from "effect"
import * as Location from "../../../foundation/event/Location.ts"
import { makeLocationNode } from "../../../foundation/service/Node.ts"
import * as SystemContext from "../../../session/next/SystemContext.ts"
import * as instructionContext from "./instructionContext.ts"
import * as SystemContextRegistry from "./SystemContextRegistry.ts"

const textSource = (key: string, load: () => string, was: string, is: string) =>
  SystemContext.make<string>({
    key,
    codec: Schema.String,
    load: Effect.sync(load),
    baseline: (value) => was + value,
    update: (_, value) => is + value,
  })

const environmentOf = ({ directory, project, vcs }: Location.Interface) =>
  [
    "<env>",
    `  Working directory: ${directory}`,
    `  Workspace root folder: ${project.directory}`,
    `  Is directory a git repo: ${vcs ? "yes" : "no"}`,
    `  Platform: ${process.platform}`,
    "</env>",
  ].join("\n")

export const layer = Layer.effectDiscard(
  Effect.gen(function* () {
    const environment = environmentOf(yield* Location.Service)
    const registry = yield* SystemContextRegistry.Service
    const about = "Here is some useful information about the environment you are running in:\n"
    const now = "The environment you are running in is now:\n"
    const sources = SystemContext.combine([
      textSource("core/environment", () => environment, about, now),
      textSource("core/date", () => new Date().toDateString(), "Today's date: ", "Today's date is now: "),
    ])
    yield* registry.register({ key: "core/builtins", load: Effect.succeed(sources) })
  }),
)

export const node = makeLocationNode({
  name: "system-context-builtins",
  layer,
  deps: [Location.node, SystemContextRegistry.node, instructionContext.node],
})
