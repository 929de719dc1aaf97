import { spawn } from "node:child_process"
import { dirname } from "node:path"
import { pathToFileURL } from "node:url"
import { runProgram } from "./runProgram.ts"

type Command = readonly [string, ...string[]]

const openCommands: Partial<Record<NodeJS.Platform, (target: string) => Command>> = {
  darwin: (target) => ["open", target],
  // Takes its argument as it is, where "start" would be a command of the shell.
  win32: (target) => ["rundll32.exe", "url.dll,FileProtocolHandler", target],
}

const openCommand = (target: string) => openCommands[process.platform]?.(target) ?? (["xdg-open", target] as const)

/** Answers the system's error text, empty on success. */
export const openPath = async (path: string): Promise<string> => {
  const { code, errors } = await runProgram(openCommand(path))
  return code === 0 ? "" : errors.trim() || `No program opened ${path}`
}

export const openUrl = async (url: string): Promise<void> => {
  const error = await openPath(new URL(url).href)
  if (error) throw new Error(error)
}

const revealCommands: Partial<Record<NodeJS.Platform, (path: string) => Command>> = {
  darwin: (path) => ["open", "-R", path],
  linux: (path) => [
    "gdbus",
    "call",
    "--session",
    "--dest=org.freedesktop.FileManager1",
    "--object-path=/org/freedesktop/FileManager1",
    "--method=org.freedesktop.FileManager1.ShowItems",
    JSON.stringify([pathToFileURL(path).href]),
    "",
  ],
}

export const reveal = async (path: string): Promise<void> => {
  if (process.platform === "win32") return revealInExplorer(path)
  const command = revealCommands[process.platform]?.(path)
  const shown = command && (await runProgram(command))
  if (shown?.code !== 0) await openPath(dirname(path))
}

/** Explorer wants the quotes around the path alone, and answers 1 whether it has shown the file or not. */
const revealInExplorer = (path: string) => {
  spawn("explorer.exe", [`/select,"${path}"`], { windowsVerbatimArguments: true, stdio: "ignore" }).unref()
}
