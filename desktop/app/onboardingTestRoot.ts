import { randomUUID } from "node:crypto"
import { mkdirSync } from "node:fs"
import { tmpdir } from "node:os"
import { basename, isAbsolute, join, resolve } from "node:path"
import { isInside } from "../files/paths.ts"

const prefix = "vantelo-onboarding-"

/** Where the engine keeps its data, by the variables that tell it so. */
const engineFolders = {
  XDG_DATA_HOME: "data",
  XDG_CONFIG_HOME: "config",
  XDG_CACHE_HOME: "cache",
  XDG_STATE_HOME: "state",
} as const

/**
 * `TESSARET_TEST_ONBOARDING=1` shows the application as a new user meets it, and leaves the data of this one alone. All
 * that it writes then lies in the folder that this answers: a new one, or the one that `VANTELO_TEST_ROOT` names.
 */
export const openOnboardingTestRoot = (env: NodeJS.ProcessEnv = process.env): string | undefined => {
  if (env["TESSARET_TEST_ONBOARDING"] !== "1") return undefined
  const configured = env["VANTELO_TEST_ROOT"]
  const root = configured ? requireTestRoot(configured) : join(tmpdir(), prefix + randomUUID())
  for (const name of [...Object.values(engineFolders), "desktop", "session"]) {
    mkdirSync(join(root, name), { recursive: true })
  }
  nameTestFolders(root, env)
  return root
}

/** Tells the engine of its folders. The user's shell may name others, so this comes after it once more. */
export const nameTestFolders = (root: string, env: NodeJS.ProcessEnv = process.env): void => {
  for (const [variable, name] of Object.entries(engineFolders)) env[variable] = join(root, name)
  env["TESSARET_DB"] = join(root, "data", "tessaret.db")
}

/** Whoever names another folder by mistake would find an application's files among their own. */
const requireTestRoot = (configured: string): string => {
  const root = resolve(configured)
  if (!isAbsolute(configured) || !isInside(tmpdir(), root) || !basename(root).startsWith(prefix)) {
    throw new Error(`VANTELO_TEST_ROOT must be an ${prefix}* directory inside the system temp directory`)
  }
  return root
}
