import { rmSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { appVersion } from "../../desktop/app/identity.ts"
import { icoOf } from "./icons.ts"
import { ownFile } from "./layOut.ts"
import { requireStep } from "./requireStep.ts"

/** An installer from an installable folder, and the program that starts what it has installed. */
export const makeWindowsInstaller = async (installable: string, file: string): Promise<void> => {
  const launcher = join(installable, "Vantelo.exe")
  const icon = join(dirname(file), "vantelo.ico")
  writeFileSync(icon, await icoOf())
  await makensis("launcher.nsi", { OUTPUT: launcher, ICON: icon })
  const values = { OUTPUT: file, ICON: icon, SOURCE: installable, LAUNCHER: launcher, VERSION: appVersion }
  await makensis("installer.nsi", values)
  rmSync(icon)
}

const makensis = (script: string, values: Readonly<Record<string, string>>) => {
  const definitions = Object.entries(values).map(([name, value]) => `-D${name}=${value}`)
  return requireStep("The Windows installer", ["makensis", "-V2", ...definitions, ownFile(script)])
}
