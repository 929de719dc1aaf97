import { Effect } from "effect"
import * as Config from "../config/Config.ts"
import type { PluginOrigin } from "../config/ConfigPlugin.ts"
import { waitFor } from "../config/Patience.ts"
import { NamedError } from "../foundation/error/NamedError.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { SessionError } from "../foundation/sessionError.ts"
import { pluginSpecifier } from "../package/PluginSpecifier.ts"
import { liesIn } from "../package/PluginTarget.ts"
import { currentEdition } from "./editions.ts"
import { loadFailure } from "./loadFailure.ts"
import { runPlugin } from "./pluginCode.ts"
import * as PluginLoader from "./PluginLoader.ts"

const load = Effect.fnUntraced(function* (origin: PluginOrigin) {
  const config = yield* Config.Service
  const events = yield* EventV2Bridge.Service
  const spec = pluginSpecifier(origin.spec)
  const inBackground = Effect.runForkWith(yield* Effect.context<never>())
  const report = (stage: PluginLoader.Stage, cause: unknown) => {
    const error = new NamedError.Unknown({ message: loadFailure(spec, stage, cause) }).toObject()
    inBackground(events.publish(SessionError, { error }))
  }
  // Only a plugin in a configuration directory can import what is installed there.
  if ((yield* config.directories()).some((directory) => liesIn(directory, spec))) yield* config.waitForDependencies()
  const error: PluginLoader.Report["error"] = (_, stage, cause) => report(stage, cause)
  return yield* Effect.promise(() =>
    runPlugin(spec, () => PluginLoader.loadExternal([origin], "server", { error })),
  ).pipe(
    waitFor(`plugin ${spec}`, `load ${spec} ${currentEdition()}`),
    Effect.catch((error) => {
      report("load", error)
      return Effect.succeed([])
    }),
  )
})

/**
 * Loads the plugins that the configuration names, all at once. The user hears of each that fails, or takes too long, as
 * soon as it does.
 */
export const loadConfigured = (origins: ReadonlyArray<PluginOrigin>) =>
  Effect.map(Effect.forEach(origins, load, { concurrency: "unbounded" }), (loaded) => loaded.flat())
