/**
 * Ends what an engine that was killed had started. Its commands and terminals lead process groups of their own, and belong
 * to nobody once it is gone; only a mark in their environment still tells whose they were.
 */
import { execFileSync } from "node:child_process"
import { readdirSync, readFileSync } from "node:fs"

/** Whoever starts an engine gives it a mark that no other one has. */
export const ENGINE_MARK = "TESSARET_ENGINE_MARK"

/** Whether the process still is the one that got the mark, and not a later one with its id. Windows shows no marks. */
export const hasMark = (pid: number, mark: string): boolean =>
  process.platform === "win32" ? isThere(pid) : marked(mark, pid).length > 0

/** Whether a process of this user has the id. */
const isThere = (pid: number): boolean => {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/**
 * Leaves alone what a command had left in the background on purpose: its group has lost its leader. Servers that lend
 * tools are in the engine's own group, which is mostly that of the caller, too.
 */
export const endAbandoned = (mark: string): void => {
  if (!mark || process.platform === "win32") return
  const ownGroup = listed(process.pid)[0]?.group
  for (const { pid, group } of marked(mark)) {
    if (pid === group) end(-group)
    else if (group === ownGroup && pid !== process.pid) end(pid)
  }
}

const end = (target: number) => {
  try {
    process.kill(target, "SIGKILL")
  } catch {
    // It has ended by itself.
  }
}

interface Listed {
  readonly pid: number
  readonly group: number
  readonly environment: string
}

/** Of all processes, or of one. */
const marked = (mark: string, pid?: number): readonly Listed[] => {
  const entry = `${ENGINE_MARK}=${mark}`
  return listed(pid).filter(({ environment }) => environment.split(/[\0 ]/).includes(entry))
}

const listed = (pid?: number): readonly Listed[] => (process.platform === "linux" ? onLinux(pid) : elsewhere(pid))

const onLinux = (pid?: number) =>
  (pid ? [`${pid}`] : readdirSync("/proc")).filter((name) => /^\d+$/.test(name)).flatMap(describe)

const describe = (id: string): readonly Listed[] => {
  try {
    const read = (file: string) => readFileSync(`/proc/${id}/${file}`, "utf8")
    // Before these stands the program's name in brackets, which may hold anything.
    const [, group] = /.*\) \S+ \d+ (\d+)/s.exec(read("stat")) ?? []
    return [{ pid: Number(id), group: Number(group), environment: read("environ") }]
  } catch {
    // It belongs to somebody else, or is gone.
    return []
  }
}

/** The system's own list shows the environment behind each command. */
const elsewhere = (pid?: number): readonly Listed[] => {
  try {
    const which = pid ? ["-p", `${pid}`] : ["-A"]
    const options = { encoding: "utf8", maxBuffer: 2 ** 26 } as const
    const list = execFileSync("ps", [...which, "-Eww", "-o", "pid=,pgid=,command="], options)
    return Array.from(list.matchAll(/^ *(\d+) +(\d+) (.*)$/gm), ([, id, group, environment = ""]) => ({
      pid: Number(id),
      group: Number(group),
      environment,
    }))
  } catch {
    return []
  }
}
