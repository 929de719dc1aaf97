import { type ChildProcess, execFile, type SpawnOptions } from "node:child_process"
import { once } from "node:events"
import { promisify } from "node:util"

const windows = process.platform === "win32"

/** Children that `terminateProcessTree` shall end need these options: elsewhere than on Windows a tree is a group. */
export const ownProcessTree = { detached: !windows, windowsHide: true } satisfies SpawnOptions

/** Ends a child together with everything that it started. */
export const terminateProcessTree = async (child: ChildProcess): Promise<void> => {
  if (child.pid === undefined) {
    child.kill("SIGKILL")
    return
  }
  try {
    await (windows ? killTree(child.pid) : killGroup(child.pid))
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
