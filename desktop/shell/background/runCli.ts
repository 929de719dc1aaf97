import { execFile } from "node:child_process"
import type { Logger } from "../logs/runLog.ts"

/** The engine's command-line program: what to start, and with which first arguments. */
export type CliProgram = readonly [program: string, ...args: string[]]

export interface CliOptions {
  /** What the engine is told of its models and their keys. */
  readonly environment?: Readonly<Record<string, string>>
  /** Tells one service from another. */
  readonly stateHome?: string
  /** Logs failures only. */
  readonly quiet?: boolean
  /** Keeps the output out of the log. */
  readonly redact?: boolean
  readonly timeoutMs?: number
}

/** What one command of the program prints. */
export const runCli = async (
  [program, ...first]: CliProgram,
  args: readonly string[],
  logger: Logger,
  { environment, stateHome, quiet = false, redact = false, timeoutMs = 15_000 }: CliOptions = {},
): Promise<string> => {
  const shown = (output: string) => (redact && output ? "[redacted]" : output)
  if (!quiet) logger.log("v2 CLI command started", { program, args })
  const env = { ...process.env, ...environment, XDG_STATE_HOME: stateHome }
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const options = { env, timeout: timeoutMs, windowsHide: true }
  execFile(program, [...first, ...args], options, (error, output, errors) => {
    const [stdout, stderr] = [output.trim(), errors.trim()]
    if (error) {
      logger.error("v2 CLI command failed", { args, error: error.message, stdout: shown(stdout), stderr })
      reject(error)
      return
    }
    if (!quiet) logger.log("v2 CLI command completed", { args, stdout: shown(stdout), stderr })
    resolve(stdout)
  })
  return promise
}

/** The address in what the program says of its service. One that is stopped, or has to be replaced, has none. */
export const serviceUrl = (status: string): string | undefined =>
  [status, status.replace(/^running /, "").trim()].find((text) => URL.canParse(text))
