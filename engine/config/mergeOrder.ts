/** The layers of the configuration and their order. */
import { Effect } from "effect"
import { dirname } from "node:path"
import * as Env from "../foundation/instance/Env.ts"
import { Flag } from "../foundation/environment/Flag.ts"
import { setOwnVariable } from "../foundation/environment/sharedEnvironment.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as Global from "../foundation/environment/Global.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import { conceal } from "../foundation/log/secrets.ts"
import * as Account from "./Account.ts"
import * as ConfigAgent from "./ConfigAgent.ts"
import * as ConfigCommand from "./ConfigCommand.ts"
import { loadFile, loadText, type Variables } from "./ConfigLayer.ts"
import * as ConfigManaged from "./ConfigManaged.ts"
import * as ConfigPaths from "./ConfigPaths.ts"
import * as ConfigPlugin from "./ConfigPlugin.ts"
import type * as ConfigV1 from "./document/ConfigV1.ts"
import type { Layer } from "./MergedConfig.ts"
import { waitFor } from "./Patience.ts"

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
  const paths = yield* Effect.orDie(ConfigPaths.files(name, instance.directory, instance.worktree))
  return yield* filesAsLayers(paths, servers.env, "local")
})

/** The global directory's own documents are the global files. */
const holdsDocuments = (directory: string) => directory.endsWith(".tessaret") || directory === Flag.TESSARET_CONFIG_DIR

const loadDirectory = Effect.fnUntraced(function* (directory: string, env: Variables) {
  const paths = holdsDocuments(directory) ? ConfigPaths.fileInDirectory(directory, name) : []
  yield* Effect.forEach(paths, (path) => Effect.logDebug(`loading config from ${path}`))
  const documents = yield* filesAsLayers(paths, env)
  const written = yield* Effect.promise(async (): Promise<ReadonlyArray<ConfigV1.Info>> => [
    { command: await ConfigCommand.load(directory) },
    { agent: await ConfigAgent.load(directory) },
    { agent: await ConfigAgent.loadMode(directory) },
    { plugin: await ConfigPlugin.load(directory) },
  ])
  return [...documents, ...written.map((config): Layer => ({ source: directory, config }))]
})

const configurationDirectories = Effect.fnUntraced(function* ({ directories, servers }: Load) {
  const named = Flag.TESSARET_CONFIG_DIR
  if (named) yield* Effect.logDebug("loading config from TESSARET_CONFIG_DIR", { path: named })
  return (yield* Effect.forEach(directories, (directory) => loadDirectory(directory, servers.env))).flat()
})

const inlineContent = Effect.fnUntraced(function* ({ instance }: Load) {
  const source = "TESSARET_CONFIG_CONTENT"
  const text = process.env[source]
  if (!text) return []
  const config = yield* loadText({ text, source, dir: instance.directory })
  yield* Effect.logDebug(`loaded custom config from ${source}`)
  const layer: Layer = { source, config, scope: "local" }
  return [layer]
})

const activeOrganisation = Effect.gen(function* () {
  const accounts = yield* Account.Service
  const account = yield* Effect.orElseSucceed(accounts.active(), () => undefined)
  if (!account?.active_org_id) return undefined
  const { id, url, active_org_id } = account
  const answers = Effect.all([accounts.config(id, active_org_id), accounts.token(id)], { concurrency: 2 })
  return yield* answers.pipe(
    waitFor(url),
    Effect.map(([config, token]) => ({ url, config, token })),
    Effect.tapError((error) => Effect.logDebug("failed to fetch remote account config", { error: error.message })),
    Effect.orElseSucceed(() => undefined),
  )
})

/** Configuration and plugins reach the account's server with the token. What an agent runs doesn't get it. */
const offerToken = Effect.fnUntraced(function* (token: string) {
  const env = yield* Env.Service
  conceal(token)
  setOwnVariable("TESSARET_CONSOLE_TOKEN", token)
  yield* env.set("TESSARET_CONSOLE_TOKEN", token)
})

const organisation = Effect.fn("Config.loadActiveOrgConfig")(function* () {
  const { url, config, token } = (yield* activeOrganisation) ?? {}
  if (token) yield* offerToken(token)
  if (!config) return []
  const source = `${url}/api/config`
  const layer: Layer = {
    source,
    config: yield* loadText({ text: JSON.stringify(config), source, dir: dirname(source) }),
    scope: "global",
    managesProviders: true,
  }
  return [layer]
})

const managedDirectory = Effect.fnUntraced(function* () {
  const fs = yield* FSUtil.Service
  const directory = ConfigManaged.managedConfigDir()
  if (!(yield* fs.existsSafe(directory))) return []
  return yield* filesAsLayers(ConfigPaths.fileInDirectory(directory, name), undefined, "global")
})

const managedPreferences = Effect.fnUntraced(function* () {
  const preferences = yield* Effect.promise(ConfigManaged.readManagedPreferences)
  if (!preferences) return []
  const config = yield* loadText({ ...preferences, dir: dirname(preferences.source) })
  const layer: Layer = { source: preferences.source, config, recordsPlugins: false }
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
