/** The user's shells: which there are, what they are called, and how a command runs in them. */
import { existsSync, readFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { which } from "../../file/which.ts"
import { Flag } from "../../foundation/environment/Flag.ts"
import { windowsPath } from "../../foundation/filesystem/paths.ts"
import { name } from "./kinds.ts"

export { args } from "./args.ts"
export { killTree } from "./killTree.ts"
export { login, name, posix, ps } from "./kinds.ts"

export interface Item {
  readonly path: string
  readonly name: string
  readonly acceptable: boolean
}

const onWindows = process.platform === "win32"

/** Their languages differ from what models write for a shell. */
const foreignShells = new Set(["fish", "nu", "csh", "tcsh", "elvish", "xonsh"])

const gitBash = (): string | undefined => {
  if (Flag.TESSARET_GIT_BASH_PATH) return Flag.TESSARET_GIT_BASH_PATH
  const git = which("git")
  const bash = git && join(dirname(git), "..", "bin", "bash.exe")
  return bash && existsSync(bash) ? bash : undefined
}

/** The program that a configured shell means. */
export const full = (file: string): string => {
  if (!onWindows) return file
  const path = windowsPath(file)
  const isGitBash = name(path) === "bash"
  if (/[\\/]/.test(path)) return (path.startsWith("/") && isGitBash && gitBash()) || path
  return (isGitBash && gitBash()) || which(path) || path
}

const fallback = (): string => {
  if (onWindows) return which("pwsh") ?? which("powershell") ?? gitBash() ?? process.env["ComSpec"] ?? "cmd.exe"
  return (process.platform === "darwin" ? which("zsh") : undefined) ?? which("bash") ?? "/bin/sh"
}

/** The configured shell, or else the one of the user's account, as far as they exist and suit. */
const choose = (configured: string | undefined, suits: (file: string) => boolean): string =>
  [configured, process.env["SHELL"]]
    .flatMap((file) => (file && suits(file) ? [which(full(file))] : []))
    .find((file) => file !== undefined) ?? fallback()

/** For terminals and for commands that the user types. */
export const preferred = (configured?: string): string => choose(configured, () => true)

const isAcceptable = (file: string) => !foreignShells.has(name(file))

/** For commands that a model writes. */
export const acceptable = (configured?: string): string => choose(configured, isAcceptable)

const known = (): ReadonlyArray<string | undefined> => {
  if (onWindows) return [which("pwsh"), which("powershell"), gitBash(), which("cmd")]
  try {
    return readFileSync("/etc/shells", "utf8")
      .split("\n")
      .map((line) => (line.startsWith("/") ? which(line.trim()) : undefined))
  } catch {
    return [which("bash"), which("zsh"), which("sh")]
  }
}

/** The shells of this machine, each once. */
export const list = (): ReadonlyArray<Item> => {
  const paths = known().filter((path) => path !== undefined)
  const byName = new Map(paths.toReversed().map((path) => [name(path), path]))
  return paths
    .filter((path) => byName.get(name(path)) === path)
    .map((path) => ({ path, name: name(path), acceptable: isAcceptable(path) }))
}
