/**
 * A machine with models of its own, on which nothing of the real one counts, neither keys in its environment nor the
 * user's configuration:
 *
 *     const machine = yield* providerMachine({ config: endpointOf(server.baseURL) })
 *     const model = yield* machine.run(Provider.use.getModel("acme", "small"))
 */
import { Effect, Layer, Logger, Scope } from "effect"
import { join } from "node:path"
import type * as Config from "../../config/Config.ts"
import * as Auth from "../../foundation/credential/Auth.ts"
import * as Global from "../../foundation/environment/Global.ts"
import * as RuntimeFlags from "../../foundation/environment/RuntimeFlags.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as Env from "../../foundation/instance/Env.ts"
import { InstanceRef } from "../../foundation/instance/InstanceRef.ts"
import { logLine } from "../../foundation/log/logLine.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as Npm from "../../package/Npm.ts"
import * as Plugin from "../../plugin/Plugin.ts"
import * as Catalux from "../catalog/Catalux.ts"
import * as Provider from "../Provider.ts"

export interface Machine {
  readonly config?: Config.MergedConfig
  /**
   * Without these the ordinary `Auth` layer stays in use, with its directories moved by `Global`.
   */
  readonly credentials?: Auth.Credentials
  readonly env?: Env.Variables
  readonly plugins?: ReadonlyArray<Plugin.Hooks>
  /**
   * An effect is run anew at each `get`, so it can wait or give something else the next time.
   * Nothing given means an empty catalogue.
   */
  readonly catalogue?: Catalux.CataluxDocument | Effect.Effect<Catalux.CataluxDocument>
  /** The registry of packages can't be reached unless this says otherwise. */
  readonly install?: Npm.Interface["add"]
  readonly flags?: Partial<RuntimeFlags.Interface>
}

/** The configuration of a provider "acme" with a model "small", which speaks chat completions unless told otherwise. */
export const endpointOf = (baseURL: string, changes: object = {}): Config.MergedConfig => ({
  provider: {
    acme: {
      options: { baseURL, apiKey: "secret-of-acme" },
      models: { small: { tool_call: true, limit: { context: 100_000, output: 8000 } } },
      ...changes,
    },
  },
})

/**
 * Stands in for the plugin service with hooks that are given directly, so nothing has to be loaded
 * or started.
 */
const pluginsWith = (hooks: ReadonlyArray<Plugin.Hooks>): Plugin.Interface => ({
  list: () => Effect.succeed(hooks),
  init: () => Effect.void,
  // All hooks get the same `output` object and may change it in place. The caller gets that object
  // back, and what a hook returns is ignored.
  trigger: (name, input, output) =>
    Effect.promise(async () => {
      const points: ReadonlyArray<Readonly<Record<string, any>>> = hooks
      // One after another, so a later hook sees the changes of an earlier one. Hooks without this
      // name are skipped. A throw ends the loop and, through `Effect.promise`, becomes a defect
      // instead of a typed error.
      for (const hook of points) await hook[name]?.(input, output)
      return output
    }),
})

/**
 * Works on the very object that was passed in: whoever holds it sees what is set or removed, and
 * can change variables while the machine runs.
 */
const envWith = (variables: Env.Variables): Env.Interface => ({
  all: () => Effect.succeed(variables),
  get: (name) => Effect.succeed(variables[name]),
  set: (name, value) => Effect.sync(() => void (variables[name] = value)),
  remove: (name) => Effect.sync(() => void delete variables[name]),
})

/**
 * Writing succeeds without any effect, so the credentials stay as they were given.
 */
const credentialsOf = (credentials: Auth.Credentials): Auth.Interface => ({
  all: () => Effect.succeed(credentials),
  get: (key) => Effect.succeed(credentials[key]),
  set: () => Effect.void,
  replace: () => Effect.void,
  remove: () => Effect.void,
})

/**
 * Writes the configuration into a temporary project, builds the provider services with
 * replacements for what would reach outside, and gives back a `run` for work against them. It
 * needs a scope, and the machine is usable only as long as that scope is open.
 */
export const providerMachine = Effect.fnUntraced(function* ({
  config = {},
  credentials,
  env = {},
  plugins = [],
  catalogue,
  install = () => Effect.die(new Error("no registry of packages can be reached")),
  flags,
}: Machine) {
  const fs = yield* FSUtil.Service
  // The directory is deleted when the scope closes. Its real path is taken because the system's
  // temporary directory may be a symbolic link, and paths resolved elsewhere would then not
  // compare equal.
  const root = yield* fs.realPath(yield* fs.makeTempDirectoryScoped())
  const directory = join(root, "project")
  // The configuration passes through JSON, so functions and undefined fields in it are lost. It
  // has to be on disk before the services are built or used.
  yield* fs.writeWithDirs(join(directory, "tessaret.json"), JSON.stringify(config))
  // Only the paths are made here, not the directories. Laid over `Global.Path` below, they lead
  // into the temporary root.
  const directories = Object.fromEntries(
    ["home", "data", "config", "state", "cache"].map((name) => [name, join(root, name)]),
  )
  // The live array that is also returned, and it grows as the machine works. Read it after the
  // work whose lines are wanted.
  const log: Array<string> = []
  // Starts from the flags of the ordinary layer, over which the given ones are laid, so a test
  // names just those it cares about.
  const switches = Effect.map(Effect.provide(RuntimeFlags.Service, RuntimeFlags.layer), (all) => ({ ...all, ...flags }))
  // Each pair puts a layer in the place of a node. The logger is merged in at the end, so that
  // both the building of the services and the work run later write to `log`.
  const layer = LayerNode.compile(LayerNode.group([Provider.node, Catalux.node]), [
    [Global.node, Global.layerOf({ ...Global.Path, ...directories })],
    [RuntimeFlags.node, Layer.effect(RuntimeFlags.Service, switches)],
    [Env.node, Layer.succeed(Env.Service, envWith(env))],
    [Plugin.node, Layer.succeed(Plugin.Service, pluginsWith(plugins))],
    [Npm.node, Layer.succeed(Npm.Service, { add: install, install: () => Effect.void, which: () => Effect.undefined })],
    ...(credentials ? [[Auth.node, Layer.succeed(Auth.Service, credentialsOf(credentials))] as const] : []),
    [
      Catalux.node,
      Layer.succeed(Catalux.Service, {
        get: () => (Effect.isEffect(catalogue) ? catalogue : Effect.succeed(catalogue ?? {})),
        refresh: () => Effect.void,
      }),
    ],
  ]).pipe(Layer.provideMerge(Logger.layer([Logger.make((options) => void log.push(logLine(options)))])))
  // Built once, in the caller's scope. Several calls of `run` therefore share the same services
  // and whatever state they keep, and a fresh start needs another machine.
  const services = yield* Layer.buildWithScope(layer, yield* Scope.Scope)
  const instance = { directory, worktree: directory, project: { id: "p", worktree: directory } }
  return {
    root,
    log,
    // The instance is provided around each piece of work, since the services are built without it.
    // Work may require no services besides the two in its type.
    run: <A, E>(work: Effect.Effect<A, E, Provider.Service | Catalux.Service>): Effect.Effect<A, E> =>
      work.pipe(Effect.provideService(InstanceRef, instance), Effect.provideContext(services)),
  }
})
