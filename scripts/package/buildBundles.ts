import { dirname, join, relative } from "node:path"
import { build } from "vite"
import type { BundledRoom } from "../bundles/externalPackages.ts"
import { oneFile } from "../bundles/oneFile.ts"
import { buildEngine, buildPages, buildPlugin, buildSessionPage, loadDesktop } from "../pages.ts"
import { prepareRun } from "../prepareRun.ts"
import { root } from "../step.ts"
import { ownProcesses } from "./contents.ts"

/** Its paths begin at the project's root. */
export interface Bundle {
  readonly source: string
  readonly result: string
  /** Where an installed application has it. */
  readonly place: string
}

const inPlace = (source: string, result: string): Bundle => ({ source, result, place: result })

/** What `npm start` builds too. */
const shared: readonly Bundle[] = [
  inPlace("desktop/main.ts", "desktop/dist/main.js"),
  inPlace("engine/index.ts", "engine/dist/engine.js"),
  inPlace("plugin/main.ts", "plugin/dist/plugin.mjs"),
]

const own: readonly Bundle[] = [
  inPlace("desktop/installed.ts", "desktop/dist/installed.js"),
  ...ownProcesses.map((source) => ({
    source,
    result: source.replace("/", "/dist/processes/").replace(/\.ts$/, ".js"),
    place: source.replace(/\.ts$/, ".js"),
  })),
]

export const bundles: readonly Bundle[] = [...shared, ...own]

/** Builds everything that an installed application runs, for every system at once. */
export const buildBundles = async (): Promise<void> => {
  await prepareRun()
  await Promise.all([buildEngine(), buildPlugin(), buildPages(), buildSessionPage(), loadDesktop()])
  for (const bundle of own) await buildOne(bundle)
}

const buildOne = ({ source, result, place }: Bundle) => {
  const room = source.slice(0, source.indexOf("/")) as BundledRoom
  const options = oneFile({
    room,
    input: relative(room, source),
    file: relative(join(room, "dist"), result),
    place: join(root, dirname(place)),
  })
  return build({ ...options, configFile: false, logLevel: "warn" })
}
