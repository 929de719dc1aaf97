/**
 * The plugins of each directory. They start with the first use, and the rest of the engine asks them at named points:
 * `const { env } = yield* plugins.trigger("shell.env", { cwd }, { env: {} })`.
 */
import { Context, Effect, Layer } from "effect"
import * as Config from "../config/Config.ts"
import { errorWithCauses } from "../foundation/error/errorFormat.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as EngineAccess from "./EngineAccess.ts"
import * as InternalPlugins from "./InternalPlugins.ts"
import type { HookName, HookPoints, Hooks, PointHooks } from "./PluginHooks.ts"
import { runPlugin, surviveFailures } from "./pluginCode.ts"
import { startPlugins } from "./startPlugins.ts"
import * as WorkspaceAdapters from "./WorkspaceAdapters.ts"

export type { Hooks, HookName, HookPoints, PluginInput, ServerPlugin } from "./PluginHooks.ts"

export interface Interface {
  /**
   * Runs the hook of that name of every plugin, in load order, and gives the output object that they could change. A hook
   * that fails is a defect of the caller's operation, and the later ones don't run.
   */
  readonly trigger: <Name extends HookName, Output extends HookPoints[Name]["output"]>(
    name: Name | "",
    input: HookPoints[Name]["input"],
    output: Output,
  ) => Effect.Effect<Output>
  readonly list: () => Effect.Effect<ReadonlyArray<Hooks>>
  /** Starts the plugins, unless they run already. */
  readonly init: () => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Plugin") {}

const logFailures = Effect.gen(function* () {
  const inBackground = Effect.runForkWith(yield* Effect.context<never>())
  const log = (error: unknown, plugin: string | undefined) =>
    void inBackground(Effect.logError("nobody caught an error", { plugin, error: errorWithCauses(error) }))
  yield* Effect.acquireRelease(
    Effect.sync(() => surviveFailures(log)),
    (stop) => Effect.sync(stop),
  )
})

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    yield* logFailures
    const state = yield* InstanceState.make((instance) => Effect.withSpan(startPlugins(instance), "Plugin.state"))

    return Service.of({
      trigger: Effect.fn("Plugin.trigger")(function* (name, input, output) {
        if (!name) return output
        for (const plugin of yield* InstanceState.get(state)) {
          const hooks: PointHooks = plugin.hooks
          yield* Effect.promise(async () => runPlugin(plugin.name, () => hooks[name]?.(input, output)))
        }
        return output
      }),
      list: Effect.fn("Plugin.list")(() =>
        Effect.map(InstanceState.get(state), (plugins) => plugins.map(({ hooks }) => hooks)),
      ),
      init: Effect.fn("Plugin.init")(() => Effect.asVoid(InstanceState.get(state))),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    EventV2Bridge.node,
    Config.node,
    RuntimeFlags.node,
    EngineAccess.node,
    InternalPlugins.node,
    WorkspaceAdapters.node,
  ],
})

export const use = serviceUse(Service)
