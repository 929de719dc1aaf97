import { spawn } from "node:child_process"
import { addAbortListener } from "node:events"
import { startProgram } from "../sidecar/startProgram.ts"
import { nativeT } from "../texts/nativeT.ts"
import { createOutputDecoder, withUtf8 } from "./outputDecoder.ts"

export const DEFAULT_WSL_TIMEOUT_MS = 20_000
export const DEFAULT_WSL_INSTALL_TIMEOUT_MS = 15 * 60_000

export interface CommandOptions {
  /** Ends the command, which then fails with an `AbortError`. */
  readonly signal?: AbortSignal | undefined
  readonly timeoutMs?: number | undefined
}

export interface CommandResult {
  /** Null when a signal ended it. */
  readonly code: number | null
  readonly signal: string | null
  readonly stdout: string
  readonly stderr: string
}

export const withTimeout = (options: CommandOptions, timeoutMs: number): CommandOptions => ({
  ...options,
  timeoutMs: options.timeoutMs ?? timeoutMs,
})

/** Runs a program to its end, without a shell. */
export const runCommand = async (
  command: string,
  args: readonly string[],
  options: CommandOptions = {},
): Promise<CommandResult> => {
  options.signal?.throwIfAborted()
  const child = spawn(command, args, { stdio: ["ignore", "pipe", "pipe"], windowsHide: true, env: withUtf8() })
  const output = collect(child.stdout)
  const errors = collect(child.stderr)
  const { promise, resolve, reject } = Promise.withResolvers<CommandResult>()
  child.once("error", reject)
  child.once("close", (code, signal) => resolve({ code, signal, stdout: output(), stderr: errors() }))
  return limited(promise, () => child.kill("SIGKILL"), [command, args], withTimeout(options, DEFAULT_WSL_TIMEOUT_MS))
}

const mostText = 1_000_000

/** A program may talk for as long as it runs. Cut rarely, since each cut copies the rest. */
const newest = (text: string) => (text.length > 2 * mostText ? text.slice(-mostText) : text)

const collect = (stream: NodeJS.ReadableStream) => {
  const decoder = createOutputDecoder()
  let text = ""
  stream.on("data", (chunk: Buffer) => (text = newest(text + decoder.decode(chunk))))
  return () => text + decoder.flush()
}

/** The same in a terminal, for programs that show their progress in one. All output is one text. */
export const runInteractiveCommand = async (
  command: string,
  args: readonly string[],
  options: CommandOptions = {},
  defaultTimeoutMs = DEFAULT_WSL_TIMEOUT_MS,
): Promise<CommandResult> => {
  options.signal?.throwIfAborted()
  const program = await startProgram({ command, args, cwd: process.cwd(), env: process.env })
  let stdout = ""
  program.onData((text) => (stdout = newest(stdout + text)))
  const { promise, resolve } = Promise.withResolvers<CommandResult>()
  program.onExit(({ exitCode: code }) => resolve({ code, signal: null, stdout, stderr: "" }))
  return limited(promise, () => program.kill(), [command, args], withTimeout(options, defaultTimeoutMs))
}

/** What happens first decides: the end, the limit or the cancellation. */
const limited = async (
  end: Promise<CommandResult>,
  kill: () => void,
  [command, args]: readonly [string, readonly string[]],
  { signal, timeoutMs: timeout }: CommandOptions,
) => {
  const { promise: refusal, reject } = Promise.withResolvers<never>()
  const refuse = (error: Error) => {
    reject(error)
    kill()
  }
  const facts = { command, args: args.join(" "), timeout }
  const timer = setTimeout(() => refuse(new Error(nativeT("desktop.wsl.error.commandTimeout", facts))), timeout)
  using _ = signal && addAbortListener(signal, () => refuse(new DOMException("Aborted", "AbortError")))
  try {
    return await Promise.race([end, refusal])
  } finally {
    clearTimeout(timer)
  }
}
