import { homedir } from "node:os"
import { isAbsolute, join } from "node:path"
import packageJson from "../package.json" with { type: "json" }

/** Releases of different channels live side by side on a machine. */
export type Channel = "dev" | "beta" | "prod"

export const CHANNEL: Channel = "prod"

const id = "com.vantelo.desktop"

/** These name the user-data folders, so they must never change. */
export const APP_IDS: Readonly<Record<Channel, string>> = { dev: `${id}.dev`, beta: `${id}.beta`, prod: id }

export const APP_NAMES: Readonly<Record<Channel, string>> = {
  dev: "Vantelo Dev",
  beta: "Vantelo Beta",
  prod: "Vantelo",
}

export const appVersion = packageJson.version

type FolderOf = (home: string, env: NodeJS.ProcessEnv) => string

/** Where the system keeps the data of applications. */
const applicationData: Partial<Record<NodeJS.Platform, FolderOf>> = {
  darwin: (home) => join(home, "Library", "Application Support"),
  win32: (home, env) => env["APPDATA"] || join(home, "AppData", "Roaming"),
}

/** Relative folders are to be ignored there. */
const configuration: FolderOf = (home, { XDG_CONFIG_HOME: folder = "" }) =>
  isAbsolute(folder) ? folder : join(home, ".config")

export const userDataFolder = (home = homedir(), env = process.env): string =>
  join((applicationData[process.platform] ?? configuration)(home, env), APP_IDS[CHANNEL])

const caches: Partial<Record<NodeJS.Platform, FolderOf>> = {
  darwin: (home) => join(home, "Library", "Caches"),
  win32: (home, env) => env["LOCALAPPDATA"] || join(home, "AppData", "Local"),
}

const cache: FolderOf = (home, { XDG_CACHE_HOME: folder = "" }) => (isAbsolute(folder) ? folder : join(home, ".cache"))

/** For what can be made again. */
export const cacheFolder = (home = homedir(), env = process.env): string =>
  join((caches[process.platform] ?? cache)(home, env), APP_IDS[CHANNEL])
