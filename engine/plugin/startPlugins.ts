import { Effect } from "effect"
import * as Config from "../config/Config.ts"
import { Patience, waitFor } from "../config/Patience.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import type * as Event from "../foundation/event/Event.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import { applyPlugin } from "./applyPlugin.ts"
import { currentEdition } from "./editions.ts"
import * as EngineAccess from "./EngineAccess.ts"
import * as InternalPlugins from "./InternalPlugins.ts"
import { loadConfigured } from "./loadConfigured.ts"
import type { Hooks } from "./PluginHooks.ts"
import { runPlugin, startPlugin } from "./pluginCode.ts"
import { pluginInput } from "./pluginInput.ts"
import * as WorkspaceAdapters from "./WorkspaceAdapters.ts"

type Facts = Readonly<Record<string, string>>

/** Runs a plugin's own code. When it fails or doesn't end, that is written down and the others go on. */
const attempt = (plugin: string, message: string, work: () => unknown, facts: Facts = {}) => {
  const logFailure = (error: unknown) => Effect.logError(message, { ...facts, error: errorMessage(error) })
  return Effect.tryPromise(() => startPlugin(plugin, work)).pipe(
    waitFor(`plugin ${plugin}`, [message, plugin, currentEdition()].join()),
    Effect.catchTags({ UnknownError: ({ cause }) => logFailure(cause), TookTooLong: logFailure }),
  )
}

interface Started {
  readonly name: string
  /** One that took too long can still add to them. */
  readonly hooks: ReadonlyArray<Hooks>
}

const start = Effect.fnUntraced(function* (
  name: string,
  message: string,
  facts: Facts,
  work: (hooks: Array<Hooks>) => Promise<unknown>,
) {
  const hooks: Array<Hooks> = []
  yield* attempt(name, message, () => work(hooks), facts)
  const started: Started = { name, hooks }
  return started
})

/** One of the objects with hooks that a plugin gave. */
interface Running {
  readonly name: string
  readonly hooks: Hooks
}

const runningOf = (plugins: ReadonlyArray<Started>): ReadonlyArray<Running> =>
  plugins.flatMap(({ name, hooks }) => hooks.map((hooks) => ({ name, hooks })))

const callEach = (plugins: ReadonlyArray<Started>, message: string, call: (plugin: Running) => unknown) =>
  Effect.forEach(runningOf(plugins), (plugin) => attempt(plugin.name, message, () => call(plugin)))

/** Passes the directory's events on. Whoever publishes one doesn't wait for what a plugin makes of it. */
const forwardEvents = Effect.fnUntraced(function* (directory: string, plugins: ReadonlyArray<Running>) {
  const events = yield* EventV2Bridge.Service
  const inBackground = Effect.runForkWith(yield* Effect.context<never>())
  const logFailure = (error: unknown) =>
    inBackground(Effect.logError("plugin event hook failed", { error: errorMessage(error) }))
  const tell = ({ id, type, data }: Event.Envelope) => {
    const event = { id, type, properties: data }
    // Asynchronous, so that a hook that throws at once counts like any other that fails.
    for (const { name, hooks } of plugins)
      (async () => runPlugin(name, () => hooks.event?.({ event })))().catch(logFailure)
  }
  const listen = events.listen((event) => Effect.sync(() => event.location?.directory === directory && tell(event)))
  yield* Effect.asVoid(Effect.acquireRelease(listen, (remove) => remove))
})

/** Starts every plugin of a directory, one after the other, until the scope closes. Gives their hooks in that order. */
export const startPlugins = Effect.fnUntraced(function* (instance: InstanceContext) {
  const access = yield* EngineAccess.Service
  const input = pluginInput(instance, yield* access.server(), yield* WorkspaceAdapters.Service, yield* Patience)
  const config = yield* (yield* Config.Service).get()
  const flags = yield* RuntimeFlags.Service
  const internal = flags.disableDefaultPlugins ? [] : (yield* InternalPlugins.Service)(flags)

  const own = yield* Effect.forEach(internal, ({ name, server }) =>
    start(name, "failed to load internal plugin", { name }, async (hooks) => hooks.push((await server(input)) ?? {})),
  )
  const loaded = yield* loadConfigured(flags.pure ? [] : (config.plugin_origins ?? []))
  const others = yield* Effect.forEach(loaded, (plugin) =>
    start(plugin.spec, "failed to load plugin", { path: plugin.spec }, (hooks) => applyPlugin(plugin, input, hooks)),
  )

  const plugins = [...own, ...others]
  const running = runningOf(plugins)
  yield* callEach(plugins, "plugin config hook failed", ({ hooks }) => hooks.config?.(config))
  yield* forwardEvents(instance.directory, running)
  const dispose = ({ name, hooks }: Running) => runPlugin(name, () => hooks.dispose?.())
  yield* Effect.addFinalizer(() => callEach(plugins, "plugin dispose hook failed", dispose))
  return running
})
