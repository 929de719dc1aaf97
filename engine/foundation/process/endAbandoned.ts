/**
 * Ends the commands of an engine that was killed. They lead process groups of their own, and belong to nobody once it is
 * gone; only a mark in their environment still tells whose they were.
 */
import { execFileSync } from "node:child_process"
import { readdirSync, readFileSync } from "node:fs"

/** Whoever starts an engine gives it a mark that no other one has. */
export const ENGINE_MARK = "TESSARET_ENGINE_MARK"

/** Whether the process still is the one that got the mark, and not a later one with its id. Windows shows no marks. */
export const hasMark = (pid: number, mark: string): boolean =>
  process.platform === "win32" ? isThere(pid) : marked(mark, pid).includes(pid)

/** Whether a process of this user has the id. */
const isThere = (pid: number): boolean => {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** Leaves alone what a command had left in the background on purpose: its group has lost its leader. */
export const endAbandoned = (mark: string): void => {
  if (!mark || process.platform === "win32") return
  for (const leader of marked(mark)) {
    try {
      process.kill(-leader, "SIGKILL")
    } catch {
      // It has ended by itself, or leads no group.
    }
  }
}

/** Of all processes, or of one. */
const marked = (mark: string, pid?: number): readonly number[] => {
  const entry = `${ENGINE_MARK}=${mark}`
  return process.platform === "linux" ? onLinux(entry, pid) : elsewhere(entry, pid)
}

const onLinux = (entry: string, pid?: number) =>
  (pid ? [`${pid}`] : readdirSync("/proc"))
    .filter((name) => /^\d+$/.test(name) && environmentOf(name).includes(entry))
    .map(Number)

const environmentOf = (id: string): readonly string[] => {
  try {
    return readFileSync(`/proc/${id}/environ`, "utf8").split("\0")
  } catch {
    // It belongs to somebody else, or is gone.
    return []
  }
}

/** The system's own list shows the environment behind each command. */
const elsewhere = (entry: string, pid?: number) => {
  try {
    const which = pid ? ["-p", `${pid}`] : ["-A"]
    const list = execFileSync("ps", [...which, "-Eww", "-o", "pid=,command="], { encoding: "utf8", maxBuffer: 2 ** 26 })
    return list.split("\n").flatMap((line) => (line.includes(entry) ? Number.parseInt(line, 10) : []))
  } catch {
    return []
  }
}
