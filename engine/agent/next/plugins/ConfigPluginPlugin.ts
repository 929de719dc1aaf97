/** Brings the plugins that the configuration names, or that lie in its folders. Each is a plugin of its own. */
import { Effect } from "effect"
import { dirname, isAbsolute, resolve } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import * as ConfigV2 from "../../../config/next/ConfigV2.ts"
import { Patience } from "../../../config/Patience.ts"
import * as RuntimeFlags from "../../../foundation/environment/RuntimeFlags.ts"
import * as Location from "../../../foundation/event/Location.ts"
import * as FSUtil from "../../../foundation/filesystem/FSUtil.ts"
import * as Npm from "../../../package/Npm.ts"
import { loadModule } from "../../../plugin/loadModule.ts"
import { isNextPlugin } from "../../../plugin/PluginModule.ts"
import { runPlugin } from "../../../plugin/pluginCode.ts"
import { define, type Plugin, type PluginHost } from "../PluginHost.ts"
import { fromPromise, type PromisePlugin } from "../PluginPromise.ts"

interface Item {
  /** A path, or a package as the registry knows it. */
  readonly package: string
  readonly options?: Readonly<Record<string, unknown>>
}

const located = (name: string, base: string) => {
  if (name.startsWith("file://")) return fileURLToPath(name)
  return /^\.\.?\//.test(name) ? resolve(base, name) : name
}

const itemsIn = Effect.fnUntraced(function* (entry: ConfigV2.Entry) {
  if (entry.type === "document") {
    const base = entry.path === undefined ? (yield* Location.Service).directory : dirname(entry.path)
    return (entry.info.plugins ?? []).map((written): Item => {
      const item = typeof written === "string" ? { package: written } : written
      return { ...item, package: located(item.package, base) }
    })
  }
  const options = { cwd: entry.path, absolute: true, dot: true, symlink: true, include: "file" } as const
  const files = yield* Effect.orElseSucceed(FSUtil.use.glob("{plugin,plugins}/*.{ts,js}", options), () => [])
  return files.toSorted().map((file): Item => ({ package: file }))
})

/** Plugins of today's engine lie in the same places, and are left to it. */
const load = Effect.fnUntraced(function* ({ package: name }: Item) {
  const target = isAbsolute(name) ? pathToFileURL(name).href : (yield* Npm.use.add(name)).entrypoint
  const module = target && (yield* Effect.promise(() => runPlugin(name, () => loadModule(target))))
  const plugin = module ? module["default"] : undefined
  if (!isNextPlugin(plugin)) return undefined
  return "effect" in plugin ? (plugin as unknown as Plugin) : fromPromise(plugin as unknown as PromisePlugin)
})

const add = (host: PluginHost) =>
  Effect.fnUntraced(
    function* (item: Item) {
      const plugin = yield* load(item)
      if (!plugin) return
      const { id, effect } = plugin
      yield* host.plugin.add({ id, effect: (host) => effect({ ...host, options: item.options ?? {} }) })
    },
    (work, item) =>
      Effect.gen(function* () {
        yield* Effect.timeout(work, `${yield* Patience} seconds`)
      }).pipe(
        Effect.catchCause((cause) => Effect.logWarning("failed to load plugin", { plugin: item.package }, cause)),
      ),
  )

/** `finished` runs when each of them has been tried. */
export const configPluginPlugin = (finished: Effect.Effect<unknown>) =>
  define({
    id: "config-plugin",
    effect: Effect.fnUntraced(function* (host) {
      const config = yield* ConfigV2.Service
      const { pure } = yield* RuntimeFlags.Service
      const work = Effect.gen(function* () {
        if (pure) return
        const items = (yield* Effect.forEach(yield* config.entries(), itemsIn)).flat()
        yield* Effect.forEach(items, add(host), { discard: true })
      })
      yield* work.pipe(Effect.ensuring(finished), Effect.forkScoped({ startImmediately: true }))
    }),
  })
