import { Effect } from "effect"
import * as Config from "../config/Config.ts"
import type { PluginOrigin } from "../config/ConfigPlugin.ts"
import { waitFor } from "../config/Patience.ts"
import { NamedError } from "../foundation/error/NamedError.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as Filesystem from "../foundation/filesystem/Filesystem.ts"
import { SessionError } from "../foundation/sessionError.ts"
import { isPathPluginSpec, pluginSpecifier } from "../package/PluginSpecifier.ts"
import { pathOf } from "../package/PluginTarget.ts"
import { currentEdition } from "./editions.ts"
import { loadFailure } from "./loadFailure.ts"
import { runPlugin } from "./pluginCode.ts"
import * as PluginLoader from "./PluginLoader.ts"

/** A malformed address lies nowhere. The loader says what is wrong with it. */
const liesIn = (directories: ReadonlyArray<string>, spec: string): boolean => {
  try {
    const path = pathOf(spec)
    return isPathPluginSpec(spec) && directories.some((directory) => Filesystem.contains(directory, path))
  } catch {
    return false
  }
}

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
  if (liesIn(yield* config.directories(), spec)) yield* config.waitForDependencies()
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
