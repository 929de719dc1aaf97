/** Configuration that the administrators of a machine give to everybody on it. */
import { posix, win32 } from "node:path"
import * as Filesystem from "../foundation/filesystem/Filesystem.ts"
import * as Process from "../foundation/process/Process.ts"
import { systemUsername } from "./systemUsername.ts"

type Environment = Readonly<Record<string, string | undefined>>

const directories: Partial<Record<NodeJS.Platform, (env: Environment) => string>> = {
  darwin: () => "/Library/Application Support/tessaret",
  win32: (env) => win32.join(env["ProgramData"] || "C:\\ProgramData", "tessaret"),
}

export const managedConfigDir = (env: Environment = process.env, platform = process.platform): string =>
  env["TESSARET_TEST_MANAGED_CONFIG_DIR"] || (directories[platform]?.(env) ?? "/etc/tessaret")

/** What a configuration profile says about itself. */
const profileKeys = new Set([
  "PayloadDisplayName",
  "PayloadIdentifier",
  "PayloadType",
  "PayloadUUID",
  "PayloadVersion",
  "_manualProfile",
])

export const parseManagedPlist = (json: string): string =>
  JSON.stringify(Object.fromEntries(Object.entries(JSON.parse(json)).filter(([key]) => !profileKeys.has(key))))

export interface ManagedPreferences {
  /** "mobileconfig:" and the path of the preference file. */
  readonly source: string
  readonly text: string
}

const preferenceFiles = (username: string) => {
  const file = "ai.tessaret.managed.plist"
  const folder = "/Library/Managed Preferences"
  return [posix.join(folder, username, file), posix.join(folder, file)]
}

const currentUser = () => {
  try {
    return systemUsername()
  } catch {
    return "user"
  }
}

const plistToJson = async (file: string): Promise<string | undefined> => {
  const { code, text } = await Process.text(["plutil", "-convert", "json", "-o", "-", file], { nothrow: true })
  return code === 0 ? text : undefined
}

/** The first of these files that can be converted. */
export const firstPreferences = async (
  files: ReadonlyArray<string>,
  toJson = plistToJson,
): Promise<ManagedPreferences | undefined> => {
  for (const file of files) {
    const json = (await Filesystem.exists(file)) ? await toJson(file) : undefined
    if (json !== undefined) return { source: `mobileconfig:${file}`, text: parseManagedPlist(json) }
  }
  return undefined
}

/** Only macOS has them; those of the user go before those of the machine. */
export const readManagedPreferences = async (): Promise<ManagedPreferences | undefined> =>
  process.platform === "darwin" ? firstPreferences(preferenceFiles(currentUser())) : undefined
