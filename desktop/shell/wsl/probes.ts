/*
 * Finds out by running commands whether WSL works, what a distribution can do and which engine it
 * holds. The two probes report a failed first command in their `error`, whereas the lookups of
 * path and version throw what `wsl` complains of. `tessaretCheck` runs nothing: it judges a path
 * and a version that the caller got from those lookups, in that order.
 */
import { nativeT } from "../texts/nativeT.ts"
import { firstLine, shellWord, summaryOf } from "./commandTexts.ts"
import type { CommandOptions, CommandResult } from "./runCommand.ts"
import { runWsl, runWslInDistro, runWslSh } from "./runWsl.ts"

export interface WslRuntimeProbe {
  readonly available: boolean
  /**
   * Can be null although WSL is available, when the command succeeds but prints nothing.
   */
  readonly version: string | null
  readonly error: string | null
}

export interface WslDistroProbe {
  readonly name: string
  readonly canExecute: boolean
  readonly hasBash: boolean
  readonly hasCurl: boolean
  readonly error: string | null
}

export interface TessaretCheck {
  readonly distro: string
  readonly resolvedPath: string | null
  readonly version: string | null
  /** That of the application. */
  readonly expectedVersion: string
  /**
   * Null when there is no version to compare, which differs from false, a version other than the
   * expected one.
   */
  readonly matchesDesktop: boolean | null
  readonly error: string | null
}

/** A command that could not even run has failed like any other. */
const orFailed = (run: Promise<CommandResult>): Promise<CommandResult> =>
  run.catch((error: unknown) => ({ code: 1, signal: null, stdout: "", stderr: String((error as Error).message) }))

export const probeWslRuntime = async (options?: CommandOptions): Promise<WslRuntimeProbe> => {
  const result = await orFailed(runWsl(["--version"], options))
  if (result.code === 0) return { available: true, version: firstLine(result.stdout) ?? null, error: null }
  return { available: false, version: null, error: summaryOf(result) || nativeT("desktop.wsl.error.unavailable") }
}

export const probeWslDistro = async (name: string, options?: CommandOptions): Promise<WslDistroProbe> => {
  // Runs without a shell script, so a failure here means that the distribution itself can't
  // execute programs. The searches below would only repeat it.
  const result = await orFailed(runWslInDistro(["/bin/true"], name, options))
  if (result.code !== 0) {
    const error = summaryOf(result) || nativeT("desktop.wsl.error.executeDistro")
    return { name, canExecute: false, hasBash: false, hasCurl: false, error }
  }
  const has = async (program: string) => {
    // Prints an answer either way and so succeeds either way. A code other than 0 then comes from
    // elsewhere and counts as "no".
    const script = `command -v ${program} >/dev/null && printf yes || printf no`
    const { code, stdout } = await runWslSh(script, name, options)
    return code === 0 && stdout.trim() === "yes"
  }
  const [hasBash, hasCurl] = await Promise.all([has("bash"), has("curl")])
  return { name, canExecute: true, hasBash, hasCurl, error: null }
}

export const distroProbeReady = ({ canExecute, hasBash, hasCurl }: WslDistroProbe): boolean =>
  canExecute && hasBash && hasCurl

/**
 * The double quotes let the shell in the distribution fill in its own `$HOME` and keep a path with
 * spaces in one piece.
 */
const program = '"$HOME/.tessaret/bin/tessaret"'
/**
 * A missing file makes the condition false, and the `if` still ends with 0. Absence is thus an
 * empty answer and not an error.
 */
const locate = `if [ -f ${program} ] && [ -x ${program} ]; then printf '%s\\n' ${program}; fi`

/** Where the engine lies in a distribution, if it does. */
export const resolveWslTessaret = async (distro: string, options?: CommandOptions): Promise<string | undefined> =>
  answerOf(locate, distro, options)

/**
 * Takes the resolved path, which needs no more expansion and is quoted as one word. A program that
 * fails without printing to stdout gives undefined, since its complaint is discarded and `true`
 * sets the code.
 */
export const readWslCommandVersion = async (command: string, distro: string, options?: CommandOptions) =>
  answerOf(`${shellWord(command)} --version 2>/dev/null || true`, distro, options)

/** These scripts always succeed. Otherwise it is `wsl` that complains, in the place of an answer. */
const answerOf = async (script: string, distro: string, options?: CommandOptions) => {
  const result = await runWslSh(script, distro, options)
  // A failure without any words is no complaint. Stdout is blank then as well, so the answer is
  // undefined.
  const complaint = result.code !== 0 && summaryOf(result)
  if (complaint) throw new Error(complaint)
  return firstLine(result.stdout)
}

export const tessaretCheck = (
  distro: string,
  resolvedPath: string | undefined,
  version: string | undefined,
  expectedVersion: string,
): TessaretCheck => {
  const found = { distro, resolvedPath: resolvedPath ?? null, expectedVersion }
  // The comparison is exact: "v0.1.0" doesn't match "0.1.0".
  if (resolvedPath && version) return { ...found, version, matchesDesktop: version === expectedVersion, error: null }
  // A path without a version means that the engine is there but gave no answer.
  const complaint = resolvedPath ? "desktop.wsl.error.tessaretCannotRun" : "desktop.wsl.error.tessaretMissing"
  return { ...found, version: null, matchesDesktop: null, error: nativeT(complaint) }
}
