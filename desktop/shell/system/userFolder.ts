import { readFile } from "node:fs/promises"
import { homedir } from "node:os"
import { isAbsolute, join } from "node:path"
import { runForOutput } from "../../process/runProgram.ts"

interface UserFolder {
  /** Its usual place in the home folder. */
  readonly name: string
  /** Its name in the list of folders that Linux desktops keep. */
  readonly xdg: string
  /** What PowerShell calls it. */
  readonly windows: string
}

const folders = {
  documents: {
    name: "Documents",
    xdg: "XDG_DOCUMENTS_DIR",
    windows: "[Environment]::GetFolderPath('MyDocuments')",
  },
  downloads: {
    name: "Downloads",
    xdg: "XDG_DOWNLOAD_DIR",
    windows: "(New-Object -ComObject Shell.Application).NameSpace('shell:Downloads').Self.Path",
  },
} as const satisfies Record<string, UserFolder>

const lookUp: Partial<Record<NodeJS.Platform, (folder: UserFolder) => Promise<string | undefined>>> = {
  linux: ({ xdg }) => listedFolder(xdg),
  win32: ({ windows }) => askPowerShell(windows),
}

/** One of the user's own folders, wherever they have moved it to. It may not exist yet. */
export const userFolder = async (kind: keyof typeof folders): Promise<string> => {
  const found = await lookUp[process.platform]?.(folders[kind])
  return found && isAbsolute(found) ? found : join(homedir(), folders[kind].name)
}

/** An entry such as `XDG_DOWNLOAD_DIR="$HOME/Downloads"`. */
const listedFolder = async (name: string) => {
  const list = join(process.env["XDG_CONFIG_HOME"] || join(homedir(), ".config"), "user-dirs.dirs")
  const text = await readFile(list, "utf8").catch(() => "")
  const entry = new RegExp(`^\\s*${name}="(.*)"`, "m").exec(text)?.[1]
  return entry?.replace(/^\$HOME(?=\/|$)/, () => homedir()).replaceAll(/\\(.)/g, "$1")
}

const askPowerShell = async (expression: string) => {
  const command = `[Console]::OutputEncoding = [Text.Encoding]::UTF8; ${expression}`
  return (await runForOutput("powershell.exe", ["-NoProfile", "-NonInteractive", "-Command", command]))?.trim()
}
