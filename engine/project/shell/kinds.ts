import { win32 } from "node:path"

const posixShells = new Set(["bash", "zsh", "sh", "dash", "ksh"])
const powerShells = new Set(["powershell", "pwsh"])

/** `C:\Tools\Bash.EXE` is "bash". */
export const name = (file: string): string =>
  win32
    .basename(file)
    .toLowerCase()
    .replace(/\.exe$/, "")

export const posix = (file: string): boolean => posixShells.has(name(file))

export const ps = (file: string): boolean => powerShells.has(name(file))

/** Whether it reads the user's profile when it is started with "-l". */
export const login = (file: string): boolean => posix(file) || name(file) === "fish"
