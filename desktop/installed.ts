/** What the launcher of an installed application starts. It may lie in a folder that nobody can write to. */
import { enableCompileCache } from "node:module"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { cacheFolder } from "./app/identity.ts"

const root = join(import.meta.dirname, "..")
const bundle = (path: string) => pathToFileURL(join(root, path)).href

/** For the processes that this one starts, too. */
const cacheCompiled = () => {
  const cache = join(cacheFolder(), "compiled")
  enableCompileCache(cache)
  process.env["NODE_COMPILE_CACHE"] = cache
}

/** The skill pack that lies here, with the machine's Python, unless the application has brought its own. */
const findPresentationRuntime = async () => {
  const [{ shipsPython }, { findPython }, { skillPackEnvironment }] = await Promise.all([
    import("./runtime/installation/shipsPython.ts"),
    import("./runtime/installation/findPython.ts"),
    import("./runtime/developmentRuntime.ts"),
  ])
  if (shipsPython(root)) return
  const python = await findPython()
  Object.assign(process.env, skillPackEnvironment(root), python && { VANTELO_PYTHON_PATH: python })
}

cacheCompiled()
process.env["VANTELO_ENGINE"] = bundle("engine/dist/engine.js")
const { openVantelo } = (await import(bundle("desktop/dist/main.js"))) as typeof import("./main.ts")
await openVantelo(findPresentationRuntime)
