import { globSync, statSync } from "node:fs"
import { join } from "node:path"
import { root } from "./step.ts"

const changed = (file: string) => statSync(join(root, file), { throwIfNoEntry: false })?.mtimeMs ?? 0

const newest = (pattern: string) =>
  globSync(pattern, { cwd: root, exclude: ["**/node_modules", "**/dist"] })
    .map(changed)
    .reduce((one, other) => Math.max(one, other), 0)

/** Builds the window's pages when their sources are newer than the last build. */
export const buildPages = async () => {
  const sources = Math.max(newest("renderer/**/*"), newest("contracts/*.ts"), changed("package-lock.json"))
  if (changed("renderer/dist/index.html") > sources) return
  // Only now: it takes longer to load than everything else here takes to run.
  const { build } = await import("vite")
  await build({ configFile: join(root, "renderer/vite.config.ts"), logLevel: "warn" })
}
