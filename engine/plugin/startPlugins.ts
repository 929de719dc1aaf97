import { Effect, Schema } from "effect"
import * as Config from "../config/Config.ts"
import type { PluginOrigin } from "../config/ConfigPlugin.ts"
import { NamedError } from "../foundation/error/NamedError.ts"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import type * as Event from "../foundation/event/Event.ts"
import * as EventV2 from "../foundation/event/EventV2.ts"
import * as Location from "../foundation/event/Location.ts"
import * as Filesystem from "../foundation/filesystem/Filesystem.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import { applyPlugin } from "./applyPlugin.ts"
import * as EngineAccess from "./EngineAccess.ts"
import type { InternalPlugin } from "./internalPlugins.ts"
import { loadFailure } from "./loadFailure.ts"
import { isPathPluginSpec, pluginSpecifier } from "../package/PluginSpecifier.ts"
import { pathOf } from "../package/PluginTarget.ts"
import type { Hooks } from "./PluginHooks.ts"
import { pluginInput } from "./pluginInput.ts"
import * as PluginLoader from "./PluginLoader.ts"
import { SessionError } from "./sessionError.ts"

const toLocation = Schema.decodeUnknownSync(Location.Ref)

/** Runs a plugin's own code. When it fails, that is written down and the others go on. */
const attempt = (message: string, work: () => unknown, facts: Readonly<Record<string, string>> = {}) =>
  Effect.tryPromise(async () => work()).pipe(
    Effect.catch(({ cause }) => Effect.logError(message, { ...facts, error: errorMessage(cause) })),
  )

/** Only a plugin in a configuration directory can import what is installed there. */
const leansOn = (directories: ReadonlyArray<string>) => (plugin: PluginOrigin) => {
  const spec = pluginSpecifier(plugin.spec)
  return isPathPluginSpec(spec) && directories.some((directory) => Filesystem.contains(directory, pathOf(spec)))
}

/** Loads the plugins that the configuration names. The user hears of each that fails as soon as it does. */
const loadConfigured = Effect.fnUntraced(function* (directory: string, origins: ReadonlyArray<PluginOrigin>) {
  const config = yield* Config.Service
  const events = yield* EventV2.Service
  // Where the registry can't be reached, installations take minutes to fail.
  if (origins.some(leansOn(yield* config.directories()))) yield* config.waitForDependencies()

  const workspaceID = yield* InstanceState.workspaceID
  const location = toLocation({ directory, ...(workspaceID && { workspaceID }) })
  const inBackground = Effect.runForkWith(yield* Effect.context<never>())
  return yield* Effect.promise(() =>
    PluginLoader.loadExternal(origins, "server", {
      error: ({ plan }, stage, cause) => {
        const error = new NamedError.Unknown({ message: loadFailure(plan.spec, stage, cause) }).toObject()
        inBackground(events.publish(SessionError, { error }, { location }))
      },
    }),
  )
})

/** Passes the directory's events on. Whoever publishes one doesn't wait for what a plugin makes of it. */
const forwardEvents = Effect.fnUntraced(function* (directory: string, hooks: ReadonlyArray<Hooks>) {
  const events = yield* EventV2.Service
  const inBackground = Effect.runForkWith(yield* Effect.context<never>())
  const logFailure = (error: unknown) =>
    inBackground(Effect.logError("plugin event hook failed", { error: errorMessage(error) }))
  const tell = ({ id, type, data }: Event.Envelope) => {
    const event = { id, type, properties: data }
    // Asynchronous, so that a hook that throws at once counts like any other that fails.
    for (const plugin of hooks) (async () => plugin.event?.({ event }))().catch(logFailure)
  }
  const listen = events.listen((event) => Effect.sync(() => event.location?.directory === directory && tell(event)))
  yield* Effect.asVoid(Effect.acquireRelease(listen, (remove) => remove))
})

/** Starts every plugin of a directory, one after the other, until the scope closes. Gives their hooks in that order. */
export const startPlugins = Effect.fnUntraced(function* (
  instance: InstanceContext,
  internal: ReadonlyArray<InternalPlugin>,
) {
  const access = yield* EngineAccess.Service
  const input = pluginInput(instance, yield* access.server(), access.registerAdapter)
  const config = yield* (yield* Config.Service).get()
  const { pure } = yield* RuntimeFlags.Service
  const origins = pure ? [] : (config.plugin_origins ?? [])
  const hooks: Array<Hooks> = []

  for (const { name, server } of internal)
    yield* attempt("failed to load internal plugin", async () => hooks.push((await server(input)) ?? {}), { name })
  for (const plugin of yield* loadConfigured(instance.directory, origins))
    yield* attempt("failed to load plugin", () => applyPlugin(plugin, input, hooks), { path: plugin.spec })
  for (const plugin of hooks) yield* attempt("plugin config hook failed", () => plugin.config?.(config))

  yield* forwardEvents(instance.directory, hooks)
  yield* Effect.addFinalizer(() =>
    Effect.forEach(hooks, (plugin) => attempt("plugin dispose hook failed", () => plugin.dispose?.())),
  )
  return hooks
})
