import { existsSync } from "node:fs"
import { join } from "node:path"
import { runForOutput } from "../system/runForOutput.ts"

/** Whether a Mac has an application or a program of this name. */
export const checkMacosApp = async (appName: string): Promise<boolean> => {
  const home = process.env["HOME"]
  const folders = ["/Applications", "/System/Applications", ...(home ? [join(home, "Applications")] : [])]
  if (folders.some((folder) => existsSync(join(folder, `${appName}.app`)))) return true
  return (await runForOutput("which", [appName])) !== undefined
}
