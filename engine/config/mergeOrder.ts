/** The layers of the configuration and their order. */
import { Effect } from "effect"
import { dirname } from "node:path"
import * as Env from "../foundation/instance/Env.ts"
import { Flag } from "../foundation/environment/Flag.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as Global from "../foundation/environment/Global.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import * as ConfigAgent from "./ConfigAgent.ts"
import * as ConfigCommand from "./ConfigCommand.ts"
import { loadFile, loadText, type Variables } from "./ConfigLayer.ts"
import * as ConfigManaged from "./ConfigManaged.ts"
import * as ConfigPaths from "./ConfigPaths.ts"
import * as ConfigPlugin from "./ConfigPlugin.ts"
import type * as ConfigV1 from "./document/ConfigV1.ts"
import { inlineText, organisationText, preferencesText, tokenVariable } from "./imposedTexts.ts"
import { type Tell, tellUnreadable } from "./markdownEntries.ts"
import type { Layer } from "./MergedConfig.ts"

export interface Load {
  readonly instance: InstanceContext
  /** The configuration directories, in merge order. */
  readonly directories: ReadonlyArray<string>
  /** What the servers of the user's organisations publish, loaded beforehand for their tokens. */
  readonly servers: { readonly layers: ReadonlyArray<Layer>; readonly env: Variables }
  readonly global: ConfigV1.Info
}

const name = "tessaret"

const filesAsLayers = (paths: ReadonlyArray<string>, env?: Variables, scope?: Layer["scope"]) =>
  Effect.forEach(paths, (path) =>
    Effect.map(loadFile(path, env), (config): Layer => ({ source: path, config, ...(scope && { scope }) })),
  )

const globalFiles = Effect.fnUntraced(function* ({ global }: Load) {
  const layer: Layer = { source: (yield* Global.Service).config, config: global, scope: "global" }
  return [layer]
})

const fileOfEnvironment = Effect.fnUntraced(function* ({ servers }: Load) {
  const path = Flag.TESSARET_CONFIG
  if (!path) return []
  const layers = yield* filesAsLayers([path], servers.env)
  yield* Effect.logDebug("loaded custom config", { path })
  return layers
})

const projectFiles = Effect.fnUntraced(function* ({ instance, servers }: Load) {
  if (Flag.TESSARET_DISABLE_PROJECT_CONFIG) return []
  const { directory, worktree } = instance
  const paths = yield* Effect.orDie(ConfigPaths.files(name, directory, worktree))
  const layers = yield* filesAsLayers(paths, servers.env, "local")
  if (paths.some((path) => dirname(path) === directory)) return layers
  // A change may be written there, so it has its place among the layers before it exists.
  const [source] = ConfigPaths.fileInDirectory(directory, name)
  return [...layers, { source, config: {} }]
})

/** The global directory's own documents are the global files. */
const holdsDocuments = (directory: string) => directory.endsWith(".tessaret") || directory === Flag.TESSARET_CONFIG_DIR

const loadDirectory = Effect.fnUntraced(function* (directory: string, env: Variables) {
  const paths = holdsDocuments(directory) ? ConfigPaths.fileInDirectory(directory, name) : []
  yield* Effect.forEach(paths, (path) => Effect.logDebug(`loading config from ${path}`))
  const documents = yield* filesAsLayers(paths, env)
  const unreadable = new Map<string, unknown>()
  const tell: Tell = (path, reason) => void unreadable.set(path, reason)
  const written = yield* Effect.promise(async (): Promise<ReadonlyArray<ConfigV1.Info>> => [
    { command: await ConfigCommand.load(directory, tell) },
    { agent: await ConfigAgent.load(directory, tell) },
    { agent: await ConfigAgent.loadMode(directory, tell) },
    { plugin: await ConfigPlugin.load(directory) },
  ])
  for (const [path, reason] of unreadable) yield* tellUnreadable(path, reason)
  return [...documents, ...written.map((config): Layer => ({ source: directory, config }))]
})

const configurationDirectories = Effect.fnUntraced(function* ({ directories, servers }: Load) {
  const named = Flag.TESSARET_CONFIG_DIR
  if (named) yield* Effect.logDebug("loading config from TESSARET_CONFIG_DIR", { path: named })
  return (yield* Effect.forEach(directories, (directory) => loadDirectory(directory, servers.env))).flat()
})

const inlineContent = Effect.fnUntraced(function* ({ instance }: Load) {
  const text = inlineText(instance.directory)
  if (!text) return []
  const layer: Layer = { source: text.source, config: yield* loadText(text), scope: "local" }
  yield* Effect.logDebug(`loaded custom config from ${text.source}`)
  return [layer]
})

const organisation = Effect.fn("Config.loadActiveOrgConfig")(function* () {
  const { token, text } = yield* organisationText
  if (token) yield* (yield* Env.Service).set(tokenVariable, token)
  if (!text) return []
  const layer: Layer = { source: text.source, config: yield* loadText(text), scope: "global", managesProviders: true }
  return [layer]
})

const managedDirectory = Effect.fnUntraced(function* () {
  const fs = yield* FSUtil.Service
  const directory = ConfigManaged.managedConfigDir()
  if (!(yield* fs.existsSafe(directory))) return []
  return yield* filesAsLayers(ConfigPaths.fileInDirectory(directory, name), undefined, "global")
})

const managedPreferences = Effect.fnUntraced(function* () {
  const text = yield* preferencesText
  if (!text) return []
  const layer: Layer = { source: text.source, config: yield* loadText(text), recordsPlugins: false }
  return [layer]
})

/** What comes later wins. */
const mergeOrder = [
  ({ servers }: Load) => Effect.succeed(servers.layers),
  globalFiles,
  fileOfEnvironment,
  projectFiles,
  configurationDirectories,
  inlineContent,
  organisation,
  managedDirectory,
  managedPreferences,
]

/** Reads the layers one after another, for a layer can use what an earlier one put into the environment. */
export const loadLayers = Effect.fnUntraced(function* (load: Load) {
  const layers: Array<Layer> = []
  for (const source of mergeOrder) layers.push(...(yield* source(load)))
  return layers
})
