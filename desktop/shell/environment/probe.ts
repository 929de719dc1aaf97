import { spawnSync, type SpawnSyncOptions } from "node:child_process"
import { type Environment, parseShellEnv } from "./parseShellEnv.ts"

export type ProbeResult =
  | { readonly type: "Loaded"; readonly value: Environment }
  | { readonly type: "Timeout" }
  | { readonly type: "Unavailable" }

/** How long a shell may take to start. */
export const TIMEOUT = 5_000

const options: SpawnSyncOptions & { readonly detached: boolean } = {
  stdio: ["ignore", "pipe", "ignore"],
  // Interactive shells ignore the usual signal.
  killSignal: "SIGKILL",
  // Without a session of its own, the shell would take over the terminal that the application was started from.
  detached: true,
  windowsHide: true,
}

/** Asks a shell for its environment, started as an interactive login shell or as a plain login shell. */
export const probe = (shell: string, mode: "-il" | "-l", timeout = TIMEOUT): ProbeResult => {
  const { error, status, stdout } = spawnSync(shell, [mode, "-c", "env -0"], { ...options, timeout })
  if ((error as NodeJS.ErrnoException | undefined)?.code === "ETIMEDOUT") return { type: "Timeout" }
  if (error) return unavailable(`failed for ${shell} ${mode}: ${error.message}`)
  if (status !== 0) return unavailable(`exited with non-zero status for ${shell} ${mode}`)
  const value = parseShellEnv(Buffer.from(stdout))
  if (Object.keys(value).length === 0) return unavailable(`returned empty env for ${shell} ${mode}`)
  return { type: "Loaded", value }
}

const unavailable = (complaint: string): ProbeResult => {
  console.log(`[server] Shell env probe ${complaint}`)
  return { type: "Unavailable" }
}
