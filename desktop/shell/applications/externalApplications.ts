import { existsSync } from "node:fs"
import { join } from "node:path"
import { runForOutput } from "../../process/runProgram.ts"
import { resolveWindowsAppPath } from "./resolveWindowsAppPath.ts"

/** Whether an application is installed. Only a Mac is asked; elsewhere the answer is yes. */
export const checkAppExists = async (appName: string): Promise<boolean> =>
  process.platform === "darwin" ? checkMacosApp(appName) : true

/** What to start to open an application: its name, or on Windows the path of its executable, if there is one. */
export const resolveAppPath = async (appName: string): Promise<string | null> =>
  process.platform === "win32" ? resolveWindowsAppPath(appName) : appName

/** Whether a Mac has an application or a program of this name. */
export const checkMacosApp = async (appName: string): Promise<boolean> => {
  const home = process.env["HOME"]
  const folders = ["/Applications", "/System/Applications", ...(home ? [join(home, "Applications")] : [])]
  if (folders.some((folder) => existsSync(join(folder, `${appName}.app`)))) return true
  return (await runForOutput("which", [appName])) !== undefined
}
