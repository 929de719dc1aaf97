import { spawn } from "node:child_process"
import { browserEnvironment } from "./browserEnvironment.ts"

const commands: Partial<Record<NodeJS.Platform, ReadonlyArray<string>>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
}

/** Shows a page to whoever sits at this machine. Where that can't be done, the client still has its address. */
export const openInBrowser = (url: string): void => {
  if (!/^https?:\/\//.test(url)) return
  const [command = "xdg-open", ...options] = commands[process.platform] ?? []
  const env = browserEnvironment()
  const opener = spawn(command, [...options, url], { detached: true, env, stdio: "ignore", windowsHide: true })
  opener.on("error", () => undefined)
  opener.unref()
}
