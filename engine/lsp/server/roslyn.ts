/** The server for C# and Razor pages, and what it needs for the latter. */
import { readdir } from "node:fs/promises"
import { homedir } from "node:os"
import { join } from "node:path"
import { which } from "../../file/which.ts"
import * as Filesystem from "../../foundation/filesystem/Filesystem.ts"
import { ifThere } from "./find.ts"
import { run } from "./launch.ts"

const name = "roslyn-language-server"

export const roslynLanguageServerGlobalPath = (): Promise<string | undefined> => {
  const home = process.env["DOTNET_CLI_HOME"] || homedir()
  return ifThere(join(home, ".dotnet", "tools", process.platform === "win32" ? `${name}.cmd` : name))
}

const find = async () => which(name) ?? (await roslynLanguageServerGlobalPath())

export const installRoslynLanguageServer = async (disableLspDownload: boolean): Promise<string | undefined> => {
  const dotnet = which("dotnet")
  if (dotnet === undefined || disableLspDownload) return undefined
  const isInstalled = await run([dotnet, "tool", "install", "--global", name, "--prerelease"])
  return isInstalled ? find() : undefined
}

let roslynLanguageServerInstall: Promise<string | undefined> | undefined

/** C# and Razor may ask at the same moment: they share one install. */
export const getRoslynLanguageServer = async (disableLspDownload: boolean): Promise<string | undefined> => {
  const found = await find()
  if (found !== undefined) return found
  roslynLanguageServerInstall ??= installRoslynLanguageServer(disableLspDownload).finally(() => {
    roslynLanguageServerInstall = undefined
  })
  return roslynLanguageServerInstall
}

export interface RazorExtension {
  readonly compiler: string
  readonly targets: string
  readonly extension: string
}

const editors = [".vscode", ".vscode-insiders", ".vscode-server", ".vscode-server-insiders"]

const extensionFolders = () => {
  const named = process.env["VSCODE_EXTENSIONS"]
  const usual = editors.map((editor) => join(homedir(), editor, "extensions"))
  return [...new Set(named ? [named, ...usual] : usual)]
}

/** The newest first. */
const versionsIn = async (folder: string) => {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const versions = entries
    .filter((entry) => entry.isDirectory() && entry.name.startsWith("ms-dotnettools.csharp-"))
    .map(async (entry) => {
      const path = join(folder, entry.name)
      const status = await Filesystem.statAsync(path).catch(() => undefined)
      return { path, time: status?.mtimeMs ?? 0 }
    })
  return (await Promise.all(versions)).toSorted((one, other) => other.time - one.time)
}

const extensionIn = async (folder: string): Promise<RazorExtension | undefined> => {
  const found = {
    compiler: join(folder, "Microsoft.CodeAnalysis.Razor.Compiler.dll"),
    targets: join(folder, "Targets", "Microsoft.NET.Sdk.Razor.DesignTime.targets"),
    extension: join(folder, "Microsoft.VisualStudioCode.RazorExtension.dll"),
  }
  const present = await Promise.all(Object.values(found).map(Filesystem.exists))
  return present.includes(false) ? undefined : found
}

/** What an editor of the user has brought along. */
export const findVscodeRazorExtension = async (): Promise<RazorExtension | undefined> => {
  for (const folder of extensionFolders())
    for (const { path } of await versionsIn(folder)) {
      const extension = await extensionIn(join(path, ".razorExtension"))
      if (extension) return extension
    }
  return undefined
}
