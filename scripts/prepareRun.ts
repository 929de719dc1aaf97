import { enableCompileCache } from "node:module"
import { join } from "node:path"
import { root } from "./step.ts"

/** Whatever is loaded after this, with `import()`, loads twice as fast from the second time on. */
export const cacheCompiled = (): void => {
  const cache = join(root, ".cache", "compiled")
  enableCompileCache(cache)
  process.env["NODE_COMPILE_CACHE"] = cache
}

/** Whenever the application runs from its sources, this comes before its presentation runtime. */
export const prepareRun = async (): Promise<void> => {
  cacheCompiled()
  const { prepareDevelopmentRuntime } = await import("../desktop/runtime/developmentRuntime.ts")
  Object.assign(process.env, await prepareDevelopmentRuntime())
}
