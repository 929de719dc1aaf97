/*
 * Brings the settings of an earlier build into the stores of this one. tauriDir works out the
 * folder, and migrate goes through its ".dat" files, each of which migrateFile merges into a store
 * of today. A mark in the default store ends the work for good, and it is set only if no file
 * failed in a way that may pass. A run that is repeated does no harm, since keys that exist are
 * skipped.
 */
import { readdirSync, readFileSync } from "node:fs"
import { homedir } from "node:os"
import { join } from "node:path"
import type { Logger } from "../logs/runLog.ts"
import { getStore } from "./getStore.ts"
import { SETTINGS_STORE, TAURI_MIGRATED_KEY } from "./settingsKeys.ts"

type FolderOf = (home: string, env: NodeJS.ProcessEnv) => string

/**
 * Platforms that aren't listed use dataFolder.
 */
const folders: Partial<Record<NodeJS.Platform, FolderOf>> = {
  darwin: (home) => join(home, "Library", "Application Support"),
  // `||` makes an empty variable count as unset, as in dataFolder.
  win32: (home, env) => env["APPDATA"] || join(home, "AppData", "Roaming"),
}

const dataFolder: FolderOf = (home, env) => env["XDG_DATA_HOME"] || join(home, ".local", "share")

/** Where the earlier build of the application kept its settings. */
export const tauriDir = (
  id: string,
  home = homedir(),
  env = process.env,
  platform: NodeJS.Platform = process.platform,
): string => join((folders[platform] ?? dataFolder)(home, env), id)

/**
 * Copies the settings of the earlier build, once. Whatever this build knows already stays as it is. What can't be read this
 * time may be readable at the next start.
 */
export const migrate = (folder: string, { log, warn }: Pick<Logger, "log" | "warn">): void => {
  if (getStore().get(TAURI_MIGRATED_KEY)) return log("tauri migration: already done, skipping")
  log("tauri migration: starting", { folder })
  // Whether the mark may be set at the end. A missing folder leaves it true, so later starts don't
  // look again.
  let isWhole = true
  const names = storesIn(folder)
  if (!names) log("tauri migration: no tauri data directory found, nothing to migrate")
  for (const name of names ?? []) {
    try {
      // The arguments are worked out first, so the line is logged only once the file has been
      // copied.
      log("tauri migration: migrated", name, "→", ...migrateFile(folder, name))
    } catch (error) {
      warn("tauri migration: failed to parse", name, { error })
      // Broken content will be just as broken next time, so a SyntaxError doesn't hold back the
      // mark. After any other error this stays false, whatever the later files do.
      isWhole &&= error instanceof SyntaxError
    }
  }
  if (names) log("tauri migration: complete")
  if (isWhole) getStore().set(TAURI_MIGRATED_KEY, true)
}

const storesIn = (folder: string): readonly string[] | undefined => {
  try {
    const entries = readdirSync(folder, { withFileTypes: true })
    // A symbolic link isn't a directory here, even if it leads to one, so it stays in the list.
    return entries.filter((entry) => entry.name.endsWith(".dat") && !entry.isDirectory()).map(({ name }) => name)
  } catch (error) {
    // Undefined tells a missing folder from one without stores. Other errors leave migrate before
    // the mark is set.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined
    throw error
  }
}

/** Answers the name of the store, and what became of each key. */
const migrateFile = (folder: string, name: string) => {
  const values: unknown = JSON.parse(readFileSync(join(folder, name), "utf8"))
  // Null and lists also have the type "object". A SyntaxError makes migrate treat them like broken
  // JSON.
  if (typeof values !== "object" || values === null || Array.isArray(values)) throw new SyntaxError("Not an object")
  // "tessaret.settings.dat" becomes "tessaret.settings"; "tessaret.workspace.plan.dat" keeps its
  // name.
  const target = name === `${SETTINGS_STORE}.dat` ? SETTINGS_STORE : name
  const store = getStore(target)
  // With "defaultServerUrl" in the store and "a.b" and "defaultServerUrl" in the file, the latter
  // is skipped and "a.b" is copied.
  const skipped = store.keys().filter((key) => Object.hasOwn(values, key))
  const migrated = Object.keys(values).filter((key) => !skipped.includes(key))
  // Each set replaces the store's file. If one fails, the keys before it are kept and the next run
  // skips them.
  for (const key of migrated) store.set(key, (values as Readonly<Record<string, unknown>>)[key])
  return [target, { migrated, skipped }] as const
}
