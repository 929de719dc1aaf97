import { type ChildProcess, spawn } from "node:child_process"
import { setTimeout as sleep } from "node:timers/promises"

/** What a program has for its last words. */
const SIGKILL_TIMEOUT_MS = 200

interface Options {
  /** Whether the process has ended: its number may be another's by then. */
  readonly exited?: () => boolean
}

const taskkill = (pid: number) =>
  new Promise<void>((resolve) => {
    const program = spawn("taskkill", ["/pid", String(pid), "/f", "/t"], { stdio: "ignore", windowsHide: true })
    program.once("exit", () => resolve())
    program.once("error", () => resolve())
  })

/** Reaches the group that the process leads, or the process alone if it leads none. Tells whether anybody was there. */
const signal = (child: ChildProcess, pid: number, name: NodeJS.Signals) => {
  try {
    return process.kill(-pid, name)
  } catch {
    return child.kill(name)
  }
}

/** Stops a process with everything that it started. */
export const killTree = async (child: ChildProcess, { exited = () => false }: Options = {}): Promise<void> => {
  const { pid } = child
  if (pid === undefined || exited()) return
  if (process.platform === "win32") return taskkill(pid)
  if (!signal(child, pid, "SIGTERM")) return
  await sleep(SIGKILL_TIMEOUT_MS)
  if (!exited()) signal(child, pid, "SIGKILL")
}
