import { chmodSync, copyFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { appVersion } from "../../desktop/app/identity.ts"
import { UPDATE_SOURCE_FILE, type UpdateSource } from "../../desktop/shell/updater/updaterSettings.ts"
import { gather } from "./gather.ts"
import type { Target } from "./Target.ts"

export const ownFile = (name: string): string => join(import.meta.dirname, "files", name)

/** A folder that a user can install: the versions of the application, of which this is the first, and what starts one. */
export const layOut = async (target: Target, folder: string, updates?: UpdateSource): Promise<void> => {
  rmSync(folder, { recursive: true, force: true })
  const version = join(folder, "versions", appVersion)
  await gather(target, version)
  if (updates) writeFileSync(join(version, UPDATE_SOURCE_FILE), JSON.stringify(updates))
  writeFileSync(join(folder, "current"), `${appVersion}\n`)
  // That of Windows is a program, and comes with its installer.
  if (target.platform === "win32") return
  copyFileSync(ownFile("vantelo.sh"), join(folder, "vantelo"))
  chmodSync(join(folder, "vantelo"), 0o755)
}
