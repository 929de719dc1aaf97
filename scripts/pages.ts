import { readdirSync, statSync, utimesSync } from "node:fs"
import { dirname, join } from "node:path"
import { pathToFileURL } from "node:url"
import { oneAtATime } from "./oneAtATime.ts"
import { replacePages } from "./replacePages.ts"
import { root, run } from "./step.ts"

const changed = (file: string) => statSync(join(root, file), { throwIfNoEntry: false })?.mtimeMs ?? 0

const isNoSource = (name: string) => name === "node_modules" || name === "dist" || /\.(test\.tsx?|md)$/.test(name)

/** When the newest source below the folder was changed. Each start asks, so it has to be quick. */
const newest = (folder: string): number =>
  readdirSync(join(root, folder), { withFileTypes: true })
    .filter(({ name }) => !isNoSource(name))
    .map((entry) => (entry.isDirectory() ? newest : changed)(`${folder}/${entry.name}`))
    .reduce((one, other) => Math.max(one, other), 0)

interface Build {
  readonly folder: string
  readonly result: string
  /** Where Vite reads how to build it, unless that stands in the folder. */
  readonly config?: string
  /** Folders beside its own and the contracts that it takes something from. */
  readonly others?: readonly string[]
  /** Where Vite writes it, for it empties that folder first. What is whole moves on to the result's. */
  readonly unfinished?: string
}

const pages: Build = { folder: "renderer", result: "renderer/dist/index.html", unfinished: "renderer/dist/next" }
const bridge: Build = { folder: "desktop/app/bridge", result: "desktop/dist/bridge.js" }
const bundles = "scripts/bundles"
const engine: Build = {
  folder: "engine",
  result: "engine/dist/engine.js",
  config: `${bundles}/engine.ts`,
  others: [bundles],
}
const desktop: Build = {
  folder: "desktop",
  result: "desktop/dist/main.js",
  config: `${bundles}/desktop.ts`,
  others: [bundles, "engine/client"],
}
const plugin: Build = {
  folder: "plugin",
  result: "plugin/dist/plugin.mjs",
  config: `${bundles}/plugin.ts`,
  others: [bundles, "desktop"],
}
/** The page on which the engine shows a session. */
const sessionPage: Build = {
  folder: "renderer/session-ui/timeline/page",
  result: "engine/dist/interface/index.html",
  config: `${bundles}/interface.ts`,
  others: [
    bundles,
    "renderer/session-ui",
    "renderer/localisation",
    "renderer/styles",
    "engine/client",
    "desktop/shell/theme",
  ],
}

const isCurrent = ({ folder, result, others = [] }: Build) => {
  const built = changed(result)
  return built > changed("package-lock.json") && ["contracts", ...others, folder].every((each) => built > newest(each))
}

export interface BuildOptions {
  /** Whether a result will do that is older than its sources. */
  readonly mayBeOld?: boolean
}

/** Builds what is missing or older than its sources. */
const build = async (wanted: Build, { mayBeOld = false }: BuildOptions = {}) => {
  const isThere = () => (mayBeOld ? changed(wanted.result) > 0 : isCurrent(wanted))
  if (isThere()) return
  // Another start may have built it meanwhile.
  const built = await oneAtATime(wanted.folder, async () => isThere() || runVite(wanted))
  if (!built) throw new Error(`Vantelo needs ${wanted.result}, which could not be built`)
}

/** In a process of its own: the build marks its environment as that of a production run. */
const runVite = async ({ folder, result, config, unfinished }: Build) => {
  const options = [...(config ? ["--config", config] : []), ...(unfinished ? ["--outDir", join(root, unfinished)] : [])]
  const begin = new Date()
  const command = ["vite", "build", folder, "--logLevel", "warn", ...options] as const
  // Tests and some shells name another kind of run, for which libraries bring slower code.
  const built = await run({ name: folder, command, changes: { NODE_ENV: "production" } })
  if (built && unfinished) replacePages(join(root, unfinished), join(root, dirname(result)))
  // What was changed during the build may not be in it.
  if (built) utimesSync(join(root, result), begin, begin)
  return built
}

/** What pages reach the application by, which the window needs even where a server gives it its pages. */
export const buildBridge = (options?: BuildOptions) => build(bridge, options)

/** Builds the window's pages and their bridge. */
export const buildPages = async (options?: BuildOptions) =>
  void (await Promise.all([build(pages, options), buildBridge(options)]))

/** Only an engine that runs by itself shows it. */
export const buildSessionPage = (options?: BuildOptions) => build(sessionPage, options)

/** Has the engine's process load one file, which takes a fraction of the time that its sources take. */
export const buildEngine = async (options?: BuildOptions) => {
  await build(engine, options)
  process.env["VANTELO_ENGINE"] = pathToFileURL(join(root, engine.result)).href
}

/** Has the engine load the agent's tools as one file, too, when it opens its first project. */
export const buildPlugin = async (options?: BuildOptions) => {
  await build(plugin, options)
  process.env["VANTELO_PLUGIN"] = join(root, plugin.result)
}

/** The main process, loaded as one file for the same reason. */
export const loadDesktop = async (options?: BuildOptions) => {
  await build(desktop, options)
  return (await import(pathToFileURL(join(root, desktop.result)).href)) as typeof import("../desktop/main.ts")
}
