/** Other programs for code that runs outside effects, which stops what it started itself. Inside, use `AppProcess`. */
import crossSpawn from "cross-spawn"
import type { ChildProcess, SpawnOptions, StdioOptions } from "node:child_process"
import { once } from "node:events"
import type { Readable } from "node:stream"
import { setTimeout as sleep } from "node:timers/promises"
import { errorMessage } from "../error/errorFormat.ts"

export interface Options {
  readonly cwd?: string | undefined
  readonly shell?: boolean | string | undefined
  /** Laid over the engine's environment; null starts the program with an empty one. */
  readonly env?: Readonly<Record<string, string | undefined>> | null | undefined
  readonly stdin?: Mode | undefined
  readonly stdout?: Mode | undefined
  readonly stderr?: Mode | undefined
  readonly abort?: AbortSignal | undefined
  /** The signal sent on an abort. */
  readonly kill?: NodeJS.Signals | undefined
  /** Milliseconds from that signal to the one that can't be ignored. 0 sends none. */
  readonly timeout?: number | undefined
}

type Mode = "pipe" | "ignore" | "inherit"

export interface RunOptions extends Omit<Options, "stdout" | "stderr"> {
  /** Returns failures too: code 1 and the reason as standard error when the program can't run. */
  readonly nothrow?: boolean | undefined
}

export interface Result {
  readonly code: number
  readonly stdout: Buffer
  readonly stderr: Buffer
}

export type Child = ChildProcess & { readonly exited: Promise<number> }

export class RunFailedError extends Error {
  override readonly name = "ProcessRunFailedError"
  readonly cmd: ReadonlyArray<string>
  readonly code: number
  readonly stdout: Buffer
  readonly stderr: Buffer

  constructor(cmd: ReadonlyArray<string>, { code, stdout, stderr }: Result) {
    const detail = stderr.toString("utf8").trim()
    super(`Command failed with code ${code}: ${cmd.join(" ")}${detail && `\n${detail}`}`)
    this.cmd = [...cmd]
    this.code = code
    this.stdout = stdout
    this.stderr = stderr
  }
}

const environment = (env: Options["env"]): SpawnOptions => {
  if (env === undefined) return {}
  return { env: env === null ? {} : { ...process.env, ...env } }
}

const hasEnded = (child: ChildProcess) => child.exitCode !== null || child.signalCode !== null

/** Ends the child when the signal is aborted, if need be by force. Returns how to stop watching. */
const endOnAbort = (child: ChildProcess, { abort, kill = "SIGTERM", timeout = 5000 }: Options) => {
  let force: NodeJS.Timeout | undefined
  const end = () => {
    if (hasEnded(child)) return
    child.kill(kill)
    if (timeout > 0) force = setTimeout(() => child.kill("SIGKILL"), timeout)
  }
  abort?.addEventListener("abort", end, { once: true })
  if (abort?.aborted) end()
  return () => {
    abort?.removeEventListener("abort", end)
    clearTimeout(force)
  }
}

export const spawn = (argv: ReadonlyArray<string>, options: Options = {}): Child => {
  const [command, ...args] = argv
  if (!command) throw new Error("Command is required")
  options.abort?.throwIfAborted()
  const stdio: StdioOptions = [options.stdin ?? "ignore", options.stdout ?? "ignore", options.stderr ?? "ignore"]
  const { cwd, shell } = options
  const child = crossSpawn(command, args, {
    stdio,
    windowsHide: true,
    ...environment(options.env),
    ...(cwd !== undefined && { cwd }),
    ...(shell !== undefined && { shell }),
  })
  const stopWatching = endOnAbort(child, options)
  const exited = new Promise<number>((resolve, reject) => {
    child.once("exit", (code, signal) => resolve(code ?? (signal ? 1 : 0)))
    child.on("error", reject)
  }).finally(stopWatching)
  exited.catch(() => {})
  return Object.assign(child, { exited })
}

/** Everything until the output ends or is closed. */
const readAll = async (output: Readable): Promise<Buffer> => {
  const chunks: Array<Buffer> = []
  output.on("data", (chunk: Buffer) => chunks.push(chunk))
  await once(output, "close")
  return Buffer.concat(chunks)
}

const collect = async (argv: ReadonlyArray<string>, { abort, ...options }: RunOptions): Promise<Result> => {
  const child = spawn(argv, { ...options, abort, stdout: "pipe", stderr: "pipe" })
  const { stdout, stderr, exited } = child
  if (!stdout || !stderr) throw new Error("Process output not available")
  // What an aborted program started can hold its output open for ever. Its last words are there in a moment.
  const letGo = async () => {
    await exited.catch(() => {})
    await sleep(100)
    stdout.destroy()
    stderr.destroy()
  }
  abort?.addEventListener("abort", letGo, { once: true })
  try {
    const [code, out, err] = await Promise.all([exited, readAll(stdout), readAll(stderr)])
    return { code, stdout: out, stderr: err }
  } finally {
    abort?.removeEventListener("abort", letGo)
  }
}

export const run = async (argv: ReadonlyArray<string>, options: RunOptions = {}): Promise<Result> => {
  const result = await collect(argv, options).catch((error: unknown) => {
    if (!options.nothrow) throw error
    return { code: 1, stdout: Buffer.alloc(0), stderr: Buffer.from(errorMessage(error)) }
  })
  if (result.code !== 0 && !options.nothrow) throw new RunFailedError(argv, result)
  return result
}

export const text = async (argv: ReadonlyArray<string>, options?: RunOptions) => {
  const result = await run(argv, options)
  return { ...result, text: result.stdout.toString("utf8") }
}

/** The lines of the output that are not empty. */
export const lines = async (argv: ReadonlyArray<string>, options?: RunOptions): Promise<ReadonlyArray<string>> =>
  (await text(argv, options)).text.split(/\r?\n/).filter((line) => line !== "")

/** Stops a child and, on Windows, what it started. */
export const stop = async (child: ChildProcess): Promise<void> => {
  if (hasEnded(child)) return
  if (process.platform === "win32" && child.pid !== undefined) {
    const { code } = await run(["taskkill", "/pid", String(child.pid), "/T", "/F"], { nothrow: true })
    if (code === 0) return
  }
  child.kill()
}
