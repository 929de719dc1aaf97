import { type ChildProcess, execFile, type SpawnOptions } from "node:child_process"
import { once } from "node:events"
import { promisify } from "node:util"
import { ownProcessGroup } from "./processTree.ts"

/** Children that `terminateProcessTree` shall end need these options. */
export const ownProcessTree = { detached: ownProcessGroup, windowsHide: true } satisfies SpawnOptions

/** Ends a child together with everything that it started, and tells when the system refuses. */
export const terminateProcessTree = async (child: ChildProcess): Promise<void> => {
  if (child.pid === undefined) {
    child.kill("SIGKILL")
    return
  }
  try {
    await (ownProcessGroup ? killGroup(child.pid) : killTree(child.pid))
  } catch (failure) {
    if (!(await hasJustEnded(child))) throw failure
  }
}

const killTree = (pid: number) =>
  promisify(execFile)("taskkill.exe", ["/pid", String(pid), "/t", "/f"], { windowsHide: true })

const killGroup = (pid: number) => {
  try {
    process.kill(-pid, "SIGKILL")
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code !== "ESRCH") throw failure
  }
}

/** Windows and macOS refuse, each with errors of its own, to end what has ended by itself a moment ago. */
const hasJustEnded = async (child: ChildProcess) => {
  const ended = () => child.exitCode !== null || child.signalCode !== null
  if (!ended()) await once(child, "exit", { signal: AbortSignal.timeout(100) }).catch(() => {})
  return ended()
}
