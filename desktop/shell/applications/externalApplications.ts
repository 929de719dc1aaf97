import { checkMacosApp } from "./checkMacosApp.ts"
import { resolveWindowsAppPath } from "./resolveWindowsAppPath.ts"

/** Whether an application is installed. Only a Mac is asked; elsewhere the answer is yes. */
export const checkAppExists = async (appName: string): Promise<boolean> =>
  process.platform === "darwin" ? checkMacosApp(appName) : true

/** What to start to open an application: its name, or on Windows the path of its executable, if there is one. */
export const resolveAppPath = async (appName: string): Promise<string | null> =>
  process.platform === "win32" ? resolveWindowsAppPath(appName) : appName
