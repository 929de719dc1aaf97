import { existsSync, readdirSync, readFileSync } from "node:fs"
import { win32 as path } from "node:path"
import { runForOutput } from "../../process/runProgram.ts"

/** The path of a program's executable, or null if Windows doesn't find the program. */
export const resolveWindowsAppPath = async (appName: string): Promise<string | null> => {
  const output = await runForOutput("where", [appName])
  return output === undefined ? null : executableAmong(appName, output, disk)
}

export interface Files {
  exists(path: string): boolean
  read(path: string): string
  /** Empty for a folder that can't be listed. */
  names(folder: string): readonly string[]
}

const disk: Files = {
  exists: existsSync,
  read: (file) => readFileSync(file, "utf8"),
  names(folder) {
    try {
      return readdirSync(folder)
    } catch {
      return []
    }
  },
}

/**
 * Many programs are found as a script that starts the real one. So the executable is, in this order: one that was found,
 * one that a script names, one that is called like the program and lies near, or whatever was found first.
 */
export const executableAmong = (appName: string, foundLines: string, files: Files): string | null => {
  const found = foundLines
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean)
  const scripts = found.values().flatMap((file) => scriptsOf(file, files))
  return (
    found.find(isExecutable) ??
    scripts.map((script) => executableInScript(script, files)).find((executable) => executable !== undefined) ??
    executableNearby(appName, found, files) ??
    found[0] ??
    null
  )
}

const extensionOf = (file: string) => path.extname(file).toLowerCase()
const isExecutable = (file: string) => extensionOf(file) === ".exe"

const scriptsOf = (file: string, { exists }: Files): readonly string[] => {
  if ([".cmd", ".bat"].includes(extensionOf(file))) return [file]
  return extensionOf(file) === "" ? [`${file}.cmd`, `${file}.bat`].filter(exists) : []
}

const ownFolder = "%~dp0"

/** Scripts name their program between quotes, most of them from their own folder on. */
const executableInScript = (script: string, { exists, read }: Files): string | undefined => {
  const quoted = read(script)
    .split('"')
    .map((piece) => piece.trim())
    .filter((piece) => /\.exe/i.test(piece))
  const paths = quoted.flatMap((piece) => {
    const marker = piece.toLowerCase().indexOf(ownFolder)
    return marker < 0 ? [piece] : [path.join(path.dirname(script), piece.slice(marker + ownFolder.length)), piece]
  })
  return paths.find(exists)
}

const plain = (name: string) => name.toLowerCase().replaceAll(/[^a-z0-9]/g, "")

const executableNearby = (appName: string, found: readonly string[], files: Files): string | undefined => {
  const wanted = plain(appName)
  if (!wanted) return undefined
  const isWanted = (file: string) => {
    const name = plain(path.basename(file).slice(0, -".exe".length))
    return isExecutable(file) && name !== "" && (name.includes(wanted) || wanted.includes(name))
  }
  const folders = found
    .values()
    .flatMap((file) => [".", "..", "..\\.."].map((way) => path.join(path.dirname(file), way)))
  const wantedFiles = folders.flatMap((folder) =>
    files
      .names(folder)
      .filter(isWanted)
      .map((name) => path.join(folder, name)),
  )
  return wantedFiles.next().value
}
