import { globSync, statSync } from "node:fs"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { oneAtATime } from "./oneAtATime.ts"
import { root, run } from "./step.ts"

const changed = (file: string) => statSync(join(root, file), { throwIfNoEntry: false })?.mtimeMs ?? 0

const newest = (pattern: string) =>
  globSync(pattern, { cwd: root, exclude: ["**/node_modules", "**/dist"] })
    .map(changed)
    .reduce((one, other) => Math.max(one, other), 0)

interface Build {
  readonly folder: string
  readonly result: string
}

const pages: Build = { folder: "renderer", result: "renderer/dist/index.html" }
const bridge: Build = { folder: "desktop/app/bridge", result: "desktop/dist/bridge.js" }
const engine: Build = { folder: "engine", result: "engine/dist/engine.js" }

const isCurrent = ({ folder, result }: Build) =>
  changed(result) > Math.max(newest(`${folder}/**/*`), newest("contracts/*.ts"), changed("package-lock.json"))

/** Builds what is older than its sources. */
const build = async (wanted: Build) => {
  if (isCurrent(wanted)) return
  const { folder, result } = wanted
  // In a process of its own: the build marks its environment as that of a production run.
  const command = ["vite", "build", folder, "--logLevel", "warn"] as const
  // Another start may have built it meanwhile.
  const built = await oneAtATime(folder, async () => isCurrent(wanted) || run({ name: folder, command }))
  if (!built) throw new Error(`Vantelo needs ${result}, which could not be built`)
}

/** What pages reach the application by, which the window needs even where a server gives it its pages. */
export const buildBridge = () => build(bridge)

/** Builds the window's pages and their bridge. */
export const buildPages = async () => void (await Promise.all([build(pages), buildBridge()]))

/** Has the engine's process load one file, which takes a fraction of the time that its sources take. */
export const buildEngine = async () => {
  await build(engine)
  process.env["VANTELO_ENGINE"] = pathToFileURL(join(root, engine.result)).href
}
