import { basename, dirname, join, relative } from "node:path"
import { build } from "vite"
import type { BundledRoom } from "../bundles/externalPackages.ts"
import { oneFile } from "../bundles/oneFile.ts"
import { buildEngine, buildPages, loadDesktop } from "../pages.ts"
import { prepareRun } from "../prepareRun.ts"
import { ownProcesses } from "./contents.ts"

export interface Bundle {
  /** Both begin at the project's root. */
  readonly source: string
  readonly result: string
}

const bundleOf = (source: string): Bundle => {
  const [room = ""] = source.split("/")
  return { source, result: `${room}/dist/${basename(source, ".ts")}.js` }
}

/** What starts the rest. The plugin bears the name by which the engine is told of it. */
const installed = bundleOf("desktop/installed.ts")
const plugin: Bundle = { source: "plugin/main.ts", result: "plugin/dist/plugin.mjs" }

export const processBundles: readonly Bundle[] = ownProcesses.map(bundleOf)

/** What `npm start` builds too. */
const shared: readonly Bundle[] = [
  { source: "desktop/main.ts", result: "desktop/dist/main.js" },
  { source: "engine/index.ts", result: "engine/dist/engine.js" },
]

export const bundles: readonly Bundle[] = [...shared, installed, plugin, ...processBundles]

/** Builds everything that an installed application runs, for every system at once. */
export const buildBundles = async (): Promise<void> => {
  await prepareRun()
  await Promise.all([buildEngine(), buildPages(), loadDesktop()])
  for (const bundle of [installed, plugin, ...processBundles]) await buildOne(bundle)
}

const buildOne = ({ source, result }: Bundle) => {
  const room = source.slice(0, source.indexOf("/")) as BundledRoom
  const file = basename(result)
  const options = oneFile({ room, input: relative(room, source), file })
  return build({ ...options, configFile: false, logLevel: "warn" })
}

/** How a module in the place of this bundle's source reaches it. */
export const addressFromSource = ({ source, result }: Bundle): string =>
  join(relative(dirname(source), dirname(result)), basename(result)).replaceAll("\\", "/")
