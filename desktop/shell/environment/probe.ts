import { once } from "node:events"
import { spawn, type SpawnOptionsWithStdioTuple, type StdioNull, type StdioPipe } from "node:child_process"
import { endProcessGroup } from "../../process/processTree.ts"

export type Environment = Readonly<Record<string, string>>

export type ProbeResult =
  | { readonly type: "Loaded"; readonly value: Environment }
  | { readonly type: "Timeout" }
  | { readonly type: "Unavailable" }

/** How long a shell may take to start. */
export const TIMEOUT = 5_000

const options: SpawnOptionsWithStdioTuple<StdioNull, StdioPipe, StdioNull> = {
  stdio: ["ignore", "pipe", "ignore"],
  // Without a session of its own, the shell would take over the terminal that the application was started from. It also
  // leads a group then, which can be ended as a whole.
  detached: true,
  windowsHide: true,
}

/** Asks a shell for its environment, started as an interactive login shell or as a plain login shell. Never fails. */
export const probe = async (shell: string, mode: "-il" | "-l", timeout = TIMEOUT): Promise<ProbeResult> => {
  const patience = AbortSignal.timeout(timeout)
  try {
    const { status, output } = await ask(shell, mode, patience)
    if (status !== 0) return unavailable(`exited with non-zero status for ${shell} ${mode}`)
    const value = parseShellEnv(output)
    if (Object.keys(value).length === 0) return unavailable(`returned empty env for ${shell} ${mode}`)
    return { type: "Loaded", value }
  } catch (error) {
    if (patience.aborted) return { type: "Timeout" }
    return unavailable(`failed for ${shell} ${mode}: ${(error as Error).message}`)
  }
}

const ask = async (shell: string, mode: string, patience: AbortSignal) => {
  const child = spawn(shell, [mode, "-c", "env -0"], options)
  // Not by its process alone: what a shell hangs in is most often a program that it started.
  const end = () => endProcessGroup(child.pid!)
  process.once("exit", end)
  const output: Buffer[] = []
  child.stdout.on("data", (chunk: Buffer) => output.push(chunk))
  try {
    const [status] = await once(child, "close", { signal: patience })
    return { status, output: Buffer.concat(output) }
  } catch (error) {
    if (patience.aborted) end()
    // A program that has left the group may still hold it.
    child.stdout.destroy()
    throw error
  } finally {
    process.off("exit", end)
  }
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
