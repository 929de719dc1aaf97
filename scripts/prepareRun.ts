import { enableCompileCache } from "node:module"
import { join } from "node:path"
import { root } from "./step.ts"

/**
 * Comes first whenever the application runs from its sources. Whatever is loaded after this, with `import()`, loads
 * twice as fast from the second time on.
 */
export const prepareRun = async (): Promise<void> => {
  const cache = join(root, ".cache", "compiled")
  enableCompileCache(cache)
  process.env["NODE_COMPILE_CACHE"] = cache
  const { prepareDevelopmentRuntime } = await import("../desktop/runtime/developmentRuntime.ts")
  Object.assign(process.env, await prepareDevelopmentRuntime())
}
