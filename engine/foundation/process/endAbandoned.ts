/**
 * Ends the commands of an engine that was killed. They lead process groups of their own, and belong to nobody once it is
 * gone; only a mark in their environment still tells whose they were.
 */
import { execFileSync } from "node:child_process"
import { readdirSync, readFileSync } from "node:fs"

/** Whoever starts an engine gives it a mark that no other one has. */
export const ENGINE_MARK = "TESSARET_ENGINE_MARK"

/** Leaves alone what a command had left in the background on purpose: its group has lost its leader. */
export const endAbandoned = (mark: string): void => {
  if (!mark || process.platform === "win32") return
  for (const leader of leadersWith(`${ENGINE_MARK}=${mark}`)) {
    try {
      process.kill(-leader, "SIGKILL")
    } catch {
      // It has ended by itself, or leads no group.
    }
  }
}

const leadersWith = (entry: string): readonly number[] =>
  process.platform === "linux" ? onLinux(entry) : elsewhere(entry)

const onLinux = (entry: string) =>
  readdirSync("/proc")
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
const elsewhere = (entry: string) => {
  try {
    const list = execFileSync("ps", ["-AEww", "-o", "pid=,command="], { encoding: "utf8", maxBuffer: 2 ** 26 })
    return list.split("\n").flatMap((line) => (line.includes(entry) ? Number.parseInt(line, 10) : []))
  } catch {
    return []
  }
}
