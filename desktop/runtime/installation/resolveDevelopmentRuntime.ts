import { isAbsolute, join, resolve } from "node:path"
import { isFile } from "../presence.ts"
import { RUNTIME_VERSION } from "./bundledRuntimeManifest.ts"
import type { PresentationRuntime } from "./PresentationRuntime.ts"

export interface DevelopmentRuntimeOptions {
  readonly userDataRoot: string
  readonly resourcesPath: string
  readonly env?: NodeJS.ProcessEnv | undefined
}

/** The runtime that the environment names, if it names one. Nothing is installed or verified. */
export const resolveDevelopmentRuntime = async (
  options: DevelopmentRuntimeOptions,
): Promise<PresentationRuntime | undefined> => {
  const env = options.env ?? process.env
  const pythonExecutable = env["VANTELO_PYTHON_PATH"]
  const userDataRoot = env["VANTELO_DAZ_UREZID_USER_DATA_ROOT"] || options.userDataRoot
  const packRoot = env["VANTELO_DAZ_UREZID_BUNDLED_ROOT"]
  if (!pythonExecutable || !isAbsolute(pythonExecutable) || !(await isFile(pythonExecutable))) return undefined
  if (!isAbsolute(userDataRoot) || (packRoot && !isAbsolute(packRoot))) return undefined

  const dazUrezidVersion = versionIn(env["VANTELO_DAZ_UREZID_VERSION"])
  const pythonVersion = versionIn(env["VANTELO_PYTHON_VERSION"])
  if (packRoot && !(await isFile(join(packRoot, dazUrezidVersion, "skills/daz-urezid/SKILL.md")))) return undefined
  return {
    pythonExecutable: resolve(pythonExecutable),
    userDataRoot: resolve(userDataRoot),
    bundledDazUrezidRoot: packRoot ? resolve(packRoot) : join(resolve(options.resourcesPath), "runtime/daz-urezid"),
    pythonVersion,
    dazUrezidVersion,
  }
}

const versionIn = (value: string | undefined) => {
  if (!value) return "development"
  if (!RUNTIME_VERSION.test(value)) throw new Error("invalid development runtime version")
  return value
}
