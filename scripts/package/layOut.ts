import { chmodSync, copyFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { appVersion } from "../../desktop/app/identity.ts"
import { gather } from "./gather.ts"
import type { Target } from "./Target.ts"

export const ownFile = (name: string): string => join(import.meta.dirname, "files", name)

/** A folder that a user can install: the versions of the application, of which this is the first, and what starts one. */
export const layOut = async (target: Target, folder: string): Promise<void> => {
  rmSync(folder, { recursive: true, force: true })
  await gather(target, join(folder, "versions", appVersion))
  writeFileSync(join(folder, "current"), `${appVersion}\n`)
  // That of Windows is a program, and comes with its installer.
  if (target.platform === "win32") return
  copyFileSync(ownFile("vantelo.sh"), join(folder, "vantelo"))
  chmodSync(join(folder, "vantelo"), 0o755)
}
