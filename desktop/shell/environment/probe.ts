import { spawnSync, type SpawnSyncOptions } from "node:child_process"
import { endProcessGroup } from "../../process/processTree.ts"

export type Environment = Readonly<Record<string, string>>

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
  // Without a session of its own, the shell would take over the terminal that the application was started from. It also
  // leads a group then, which can be ended as a whole.
  detached: true,
  windowsHide: true,
}

/** Asks a shell for its environment, started as an interactive login shell or as a plain login shell. */
export const probe = (shell: string, mode: "-il" | "-l", timeout = TIMEOUT): ProbeResult => {
  const { error, pid, status, stdout } = spawnSync(shell, [mode, "-c", "env -0"], { ...options, timeout })
  if ((error as NodeJS.ErrnoException | undefined)?.code === "ETIMEDOUT") {
    // What a shell hangs in is most often a program that it started.
    endProcessGroup(pid)
    return { type: "Timeout" }
  }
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

/** Reads what `env -0` prints. A later variable takes the place of an earlier one of its name. */
export const parseShellEnv = (output: Uint8Array): Environment => {
  const assignments = new TextDecoder().decode(output).split("\0")
  const variables = assignments.flatMap((assignment) => {
    const end = assignment.indexOf("=")
    return end > 0 ? [[assignment.slice(0, end), assignment.slice(end + 1)] as const] : []
  })
  return Object.fromEntries(variables)
}
