import { globSync, statSync } from "node:fs"
import { join } from "node:path"
import { build } from "vite"
import { root } from "./step.ts"

const newest = (pattern: string) =>
  Math.max(
    0,
    ...globSync(pattern, { cwd: root, exclude: (path) => /node_modules|dist/.test(path) })
      .map((file) => statSync(join(root, file)))
      .filter((entry) => entry.isFile())
      .map((entry) => entry.mtimeMs),
  )

/** Builds the window's pages when their sources are newer than the last build. */
export const buildPages = async () => {
  const sources = Math.max(newest("renderer/**/*"), newest("contracts/*.ts"), newest("package-lock.json"))
  if (newest("renderer/dist/index.html") > sources) return
  await build({ configFile: join(root, "renderer/vite.config.ts"), logLevel: "warn" })
}
