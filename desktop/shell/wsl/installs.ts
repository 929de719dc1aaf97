import { spawn } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { shellWord } from "./commandTexts.ts"
import {
  type CommandOptions,
  type CommandResult,
  DEFAULT_WSL_INSTALL_TIMEOUT_MS,
  runCommand,
  runInteractiveCommand,
  withTimeout,
} from "./runCommand.ts"
import { wslArgs } from "./runWsl.ts"

/** That of the system, whatever else the search path holds. */
const systemWsl = () => join(process.env["SystemRoot"] ?? "C:\\Windows", "System32", "wsl.exe")

const elevated = [
  "$ErrorActionPreference = 'Stop'",
  "$process = Start-Process -FilePath 'wsl.exe' -Verb RunAs -ArgumentList @('--install','--no-distribution') -Wait -PassThru",
  "if ($null -ne $process.ExitCode) { exit $process.ExitCode }",
].join("; ")

const runPowerShell = (command: string, options?: CommandOptions) =>
  runCommand(
    "powershell.exe",
    ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-Command", command],
    options,
  )

/** The system asks the user for consent. */
export const installWslRuntimeElevated = (options: CommandOptions = {}): Promise<CommandResult> =>
  runPowerShell(elevated, withTimeout(options, DEFAULT_WSL_INSTALL_TIMEOUT_MS))

const runInstall = (args: readonly string[], options?: CommandOptions) =>
  runInteractiveCommand(systemWsl(), args, options, DEFAULT_WSL_INSTALL_TIMEOUT_MS)

export const installWslDistro = (name: string, options?: CommandOptions): Promise<CommandResult> =>
  runInstall(["--install", "-d", name, "--web-download", "--no-launch"], options)

/** A script that installs the engine, and the SHA-256 digest that was published with it. */
export interface Installer {
  readonly url: string
  readonly digest: string
}

/** Nobody has published one yet. */
const published: Installer | undefined = undefined

export const installWslTessaret = async (
  version: string,
  distro: string,
  options?: CommandOptions,
  installer: Installer | undefined = published,
): Promise<CommandResult> => {
  if (installer) return runInstall(wslArgs(["bash", "-lc", installScript(installer, version)], distro), options)
  return { code: 1, signal: null, stdout: "", stderr: "No installer of Tessaret for WSL has been published yet." }
}

/** Runs only what has arrived whole and is what was published. */
export const installScript = ({ url, digest }: Installer, version: string): string =>
  [
    'mkdir -p "$HOME/.tessaret"',
    'cd "$HOME/.tessaret"',
    "trap 'rm -f install.sh' EXIT",
    `curl -fsSL ${shellWord(url)} -o install.sh`,
    `printf '%s  install.sh\\n' ${shellWord(digest)} | sha256sum -c --quiet -`,
    `bash install.sh --version ${shellWord(version)}`,
  ].join(" && ")

/** `cmd.exe` would run what follows an "&" in a name. No distribution is called so. */
export const wslTerminalArgs = (distro?: string): readonly string[] => {
  if (distro && !/^[\p{L}\p{N}._ -]+$/u.test(distro)) throw new Error("Invalid distro")
  return ["/c", "start", "", "wsl", ...(distro ? ["-d", distro] : [])]
}

/** Resolves as soon as the terminal has started. */
export const openWslTerminal = async (distro?: string): Promise<void> => {
  const terminal = spawn("cmd.exe", wslTerminalArgs(distro), { detached: true, stdio: "ignore", windowsHide: true })
  await once(terminal, "spawn")
  terminal.unref()
}
