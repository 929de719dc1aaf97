import { globSync, mkdirSync, statSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { root, run } from "./step.ts"

const changed = (file: string) => statSync(join(root, file), { throwIfNoEntry: false })?.mtimeMs ?? 0

const newest = (pattern: string) =>
  globSync(pattern, { cwd: root, exclude: ["**/node_modules", "**/dist"] })
    .map(changed)
    .reduce((one, other) => Math.max(one, other), 0)

/** Builds the window's pages when their sources are newer than the last build. Of several starts, one builds for all. */
export const buildPages = async () => {
  mkdirSync(join(root, ".cache"), { recursive: true })
  // A lock that ends with its process, however it ends.
  using lock = new DatabaseSync(join(root, ".cache", "pages.lock"), { timeout: 120_000 })
  lock.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE")
  const sources = Math.max(newest("renderer/**/*"), newest("contracts/*.ts"), changed("package-lock.json"))
  if (changed("renderer/dist/index.html") > sources) return
  // In a process of its own: the build marks its environment as that of a production run.
  const built = await run({ name: "pages", command: ["vite", "build", "renderer", "--logLevel", "warn"] })
  if (!built) throw new Error("The pages of the window could not be built")
}
