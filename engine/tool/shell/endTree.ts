import { Effect } from "effect"
import type { ChildProcessHandle } from "effect/process/ChildProcessSpawner"
import * as Process from "../../foundation/process/Process.ts"
import * as CommandMark from "./CommandMark.ts"

interface Program {
  readonly id: number
  readonly parent: number
  /** Tells it from a later one that got the same number. */
  readonly start: string
}

/** None where the system can't tell: there, what shares the command's group is still reached. */
const listPrograms = Effect.promise(async (): Promise<ReadonlyArray<Program>> => {
  const lines = await Process.lines(["ps", "-A", "-o", "pid=,ppid=,lstart="], { nothrow: true })
  return lines.flatMap((line) => {
    const [, id, parent, start] = /^ *(\d+) +(\d+) +(.+)$/.exec(line) ?? []
    return start ? [{ id: Number(id), parent: Number(parent), start }] : []
  })
})

const descendantsOf = (ancestor: number, all: ReadonlyArray<Program>): ReadonlyArray<Program> =>
  all.filter(({ parent }) => parent === ancestor).flatMap((child) => [child, ...descendantsOf(child.id, all)])

const endAtOnce = (id: number) => {
  try {
    process.kill(id, "SIGKILL")
  } catch {
    // It has just ended.
  }
}

/** The command may have ended by itself a moment ago. */
const endGroup = (handle: ChildProcessHandle) =>
  handle
    .kill({ forceKillAfter: "3 seconds" })
    .pipe(
      Effect.catch((error) => Effect.flatMap(handle.isRunning, (runs) => (runs ? Effect.fail(error) : Effect.void))),
    )

/**
 * Ends a command with everything that it started, which has three seconds for it. What left the command's group, as
 * browsers do that a test has started, is ended afterwards, and so is what bears the command's mark.
 */
export const endTree = Effect.fnUntraced(function* (handle: ChildProcessHandle, mark: CommandMark.CommandMark) {
  if (process.platform === "win32") return yield* endGroup(handle)
  const started = descendantsOf(handle.pid, yield* listPrograms)
  yield* endGroup(handle)
  const left = new Map((yield* listPrograms).map(({ id, start }) => [id, start]))
  const family = started.filter(({ id, start }) => left.get(id) === start).map(({ id }) => id)
  const others = yield* Effect.promise(() => CommandMark.bearersOf(mark))
  new Set([...family, ...others]).forEach(endAtOnce)
})
