import { accessSync, constants, statSync } from "node:fs"
import { delimiter, isAbsolute, join, resolve } from "node:path"
import { Path } from "../foundation/environment/Global.ts"

const onWindows = process.platform === "win32"

const isExecutable = (file: string) => {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false
  }
}

/** On Windows the name's end tells what can be run. It may stand in the command or be left out. */
const endings = () =>
  onWindows ? ["", ...(process.env["PATHEXT"] ?? process.env["PathExt"] ?? ".EXE;.CMD;.BAT;.COM").split(";")] : [""]

const canEnd = (file: string, ending: string) => !onWindows || ending !== "" || /\.[^\\/.]+$/.test(file)

/** An empty entry would mean the current directory, which may be anybody's. */
const searchPath = () =>
  [...(process.env["PATH"] ?? process.env["Path"] ?? "").split(delimiter), Path.bin]
    .map((folder) => folder.replaceAll('"', ""))
    .filter((folder) => folder !== "")

/**
 * The absolute path of an executable. What the user has installed goes before what the engine has downloaded. A command
 * with folders in it is looked for where it says.
 */
export const which = (command: string): string | undefined => {
  if (command === "") return undefined
  const places = isAbsolute(command) || /[\\/]/.test(command) ? [resolve(command)] : undefined
  return (places ?? searchPath().map((folder) => resolve(join(folder, command))))
    .flatMap((file) =>
      endings()
        .filter((ending) => canEnd(file, ending))
        .map((ending) => file + ending),
    )
    .find(isExecutable)
}
