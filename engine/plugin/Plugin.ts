/**
 * The plugins of each directory. They start with the first use, and the rest of the engine asks them at named points:
 * `const { env } = yield* plugins.trigger("shell.env", { cwd }, { env: {} })`.
 */
import { Context, Effect, Layer } from "effect"
import * as Config from "../config/Config.ts"
import { errorFormat } from "../foundation/error/errorFormat.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as EngineAccess from "./EngineAccess.ts"
import * as InternalPlugins from "./InternalPlugins.ts"
import type { HookName, HookPoints, Hooks, PointHooks } from "./PluginHooks.ts"
import { startPlugins } from "./startPlugins.ts"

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

/** A plugin can leave a rejected promise alone at any time. That must not end the engine with all its sessions. */
const surviveRejections = Effect.gen(function* () {
  const inBackground = Effect.runForkWith(yield* Effect.context<never>())
  const log = (error: unknown) =>
    void inBackground(Effect.logError("nobody handled a rejected promise", { error: errorFormat(error) }))
  yield* Effect.acquireRelease(
    Effect.sync(() => process.on("unhandledRejection", log)),
    () => Effect.sync(() => process.off("unhandledRejection", log)),
  )
})

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    yield* surviveRejections
    const state = yield* InstanceState.make((instance) => Effect.withSpan(startPlugins(instance), "Plugin.state"))

    return Service.of({
      trigger: Effect.fn("Plugin.trigger")(function* (name, input, output) {
        if (!name) return output
        const plugins: ReadonlyArray<PointHooks> = yield* InstanceState.get(state)
        for (const plugin of plugins) yield* Effect.promise(async () => plugin[name]?.(input, output))
        return output
      }),
      list: Effect.fn("Plugin.list")(() => InstanceState.get(state)),
      init: Effect.fn("Plugin.init")(() => Effect.asVoid(InstanceState.get(state))),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [EventV2Bridge.node, Config.node, RuntimeFlags.node, EngineAccess.node, InternalPlugins.node],
})

export const use = serviceUse(Service)
