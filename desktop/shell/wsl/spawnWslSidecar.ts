import { type ChildProcess, spawn } from "node:child_process"
import { randomUUID } from "node:crypto"
import { setTimeout as pause } from "node:timers/promises"
import { application } from "../application.ts"
import { ENGINE_USERNAME } from "../sidecar/basicAuthorization.ts"
import { checkHealth } from "../sidecar/checkHealth.ts"
import { freePort } from "../system/freePort.ts"
import { nativeT } from "../texts/nativeT.ts"
import { shellWord } from "./commandTexts.ts"
import { createOutputDecoder, withUtf8 } from "./outputDecoder.ts"
import { resolveWslTessaret } from "./probes.ts"
import { wslArgs } from "./runWsl.ts"

export interface OutputLine {
  readonly stream: "stdout" | "stderr"
  readonly text: string
}

export interface WslSidecarOptions {
  /** Hears every line that isn't blank. */
  readonly onLine?: (line: OutputLine) => void
  readonly healthTimeoutMs?: number
  /** Ends the engine, even while it still starts. */
  readonly signal?: AbortSignal
}

export interface WslSidecar {
  readonly listener: {
    readonly stop: () => void
    readonly onExit: (listener: (code: number | null, signal: string | null) => void) => void
  }
  readonly url: string
  readonly username: string
  readonly password: string
}

const keptLines = 12

/** Starts the engine that is installed in a distribution. Resolves when it answers; a failure leaves no process behind. */
export const spawnWslSidecar = async (
  distro: string,
  { onLine, healthTimeoutMs: timeout = 30_000, signal }: WslSidecarOptions = {},
): Promise<WslSidecar> => {
  const program = await resolveWslTessaret(distro)
  if (!program) throw new Error(nativeT("desktop.wsl.error.tessaretNotInstalled", { distro }))
  const [port, password] = [await freePort(), randomUUID()]
  const url = `http://127.0.0.1:${port}`
  const options = { stdio: "pipe", windowsHide: true, env: withUtf8(), signal } as const
  const child = spawn("wsl", wslArgs(["bash", "-se"], distro), options)
  const lines: string[] = []
  const keep = (line: OutputLine) => {
    if (!line.text.trim()) return
    lines.push(`[${line.stream}] ${line.text}`)
    if (lines.length > keptLines) lines.shift()
    onLine?.(line)
  }
  forwardLines(child.stdout, "stdout", keep)
  forwardLines(child.stderr, "stderr", keep)
  // A program that ends at once reads no script; its end says more.
  child.stdin.on("error", () => {})
  child.stdin.end(launchScript(program, port, password))

  const settled = new AbortController()
  const tooLate = async () => {
    await pause(timeout, undefined, { signal: settled.signal })
    throw new Error(nativeT("desktop.wsl.error.healthTimeout", { distro, timeout }))
  }
  try {
    await Promise.race([
      pollWslHealth(() => checkHealth(url, password), settled.signal),
      failedEnd(child, lines),
      tooLate(),
    ])
  } catch (error) {
    child.kill()
    throw error
  } finally {
    settled.abort()
  }
  return {
    listener: { stop: () => void child.kill(), onExit: (listener) => void child.once("exit", listener) },
    url,
    username: ENGINE_USERNAME,
    password,
  }
}

/** Comes by standard input, so that no list of processes shows the password. */
const launchScript = (program: string, port: number, password: string) =>
  [
    "set -euo pipefail",
    'cd "$HOME" || cd /',
    // Programs of Windows are not meant for the engine.
    `PATH="$(printf '%s' "$PATH" | tr ':' '\\n' | { grep -v '^/mnt/' || true; } | paste -sd: -)"`,
    "export PATH",
    "export WSLENV=",
    "export TESSARET_EXPERIMENTAL_DISABLE_FILEWATCHER=true",
    "export TESSARET_CLIENT=desktop",
    `export TESSARET_SERVER_USERNAME=${shellWord(ENGINE_USERNAME)}`,
    `export TESSARET_SERVER_PASSWORD=${shellWord(password)}`,
    'export XDG_STATE_HOME="$HOME/.local/state"',
    // WSL forwards this address too. On any other one, the whole network could reach the engine.
    `exec ${shellWord(program)} --print-logs --log-level ${application().packaged ? "WARN" : "INFO"} serve --hostname 127.0.0.1 --port ${port}`,
    "",
  ].join("\n")

export const forwardLines = (
  stream: NodeJS.ReadableStream,
  source: OutputLine["stream"],
  onLine: (line: OutputLine) => void,
): void => {
  const decoder = createOutputDecoder()
  let unfinished = ""
  const take = (text: string) => {
    const lines = (unfinished + text).split(/\r?\n/)
    unfinished = lines.pop() ?? ""
    for (const line of lines) onLine({ stream: source, text: line })
  }
  stream.on("data", (chunk: Buffer) => take(decoder.decode(chunk)))
  stream.on("end", () => {
    take(decoder.flush())
    if (unfinished) onLine({ stream: source, text: unfinished })
  })
}

/** Its last words arrive before the end is told. */
const failedEnd = async (child: ChildProcess, lines: readonly string[]): Promise<never> => {
  const { promise, resolve, reject } = Promise.withResolvers<readonly [number | null, string | null]>()
  child.once("error", reject)
  child.once("close", (...end) => resolve(end))
  const [code, signal] = await promise
  const output = lines.map((line) => `\n${line}`).join("")
  const facts = { code: String(code), signal: String(signal), output }
  throw new Error(nativeT("desktop.wsl.error.serverExitedBeforeHealthy", facts))
}

/** Returns when the check succeeds, or when nobody waits any more. */
export const pollWslHealth = async (check: () => Promise<boolean>, signal: AbortSignal, interval = 100) => {
  while (!signal.aborted && !(await check())) await pause(interval, undefined, { signal }).catch(() => {})
}
