/** Ends a server that was started here, with all that it started itself. */
import { setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"
import * as ChildProcess from "effect/process/ChildProcess"
import type * as AppProcess from "../../foundation/process/AppProcess.ts"

/** Milliseconds that a program has at each step, and between two looks at it. */
const PATIENCE = 500
const INTERVAL = 10

const send = (signal: NodeJS.Signals | 0) => (pid: number) => {
  try {
    return process.kill(pid, signal)
  } catch {
    return false
  }
}

const childrenOf = (processes: AppProcess.Interface, pid: number) =>
  processes.run(ChildProcess.make("pgrep", ["-P", `${pid}`], { stdin: "ignore" })).pipe(
    Effect.map(({ stdout }) => stdout.toString("utf8").split("\n").map(Number).filter(Boolean)),
    Effect.orElseSucceed((): Array<number> => []),
  )

const descendantsOf = Effect.fnUntraced(function* (processes: AppProcess.Interface, pid: number) {
  if (process.platform === "win32") return []
  const found = [pid]
  for (const each of found) {
    const children = yield* childrenOf(processes, each)
    found.push(...children.filter((child) => !found.includes(child)))
  }
  return found.slice(1)
})

const isAlive = send(0)

const awaitEnd = async (pids: ReadonlyArray<number>) => {
  for (let waited = 0; waited < PATIENCE && pids.some(isAlive); waited += INTERVAL) await sleep(INTERVAL)
}

/**
 * A server hears that it isn't needed any more, then that it has to stop, and is ended in the end. The library would wait for
 * four seconds, and the engine's own end with it.
 */
export const closeLocal = Effect.fnUntraced(function* (
  processes: AppProcess.Interface,
  pid: number,
  close: () => Promise<void>,
) {
  const descendants = yield* descendantsOf(processes, pid)
  descendants.forEach(send("SIGTERM"))
  const all = [pid, ...descendants]
  yield* Effect.promise(async () => {
    // What it says of its own waiting doesn't matter here.
    void close().catch(() => {})
    for (const signal of ["SIGTERM", "SIGKILL"] as const) {
      await awaitEnd(all)
      all.filter(isAlive).forEach(send(signal))
    }
  })
})
