import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { setTimeout as pause } from "node:timers/promises"
import { root } from "./step.ts"

/** Runs the work when no other process does work of this name. Several starts may need the same build. */
export const oneAtATime = async <Result>(name: string, work: () => Promise<Result>): Promise<Result> => {
  const lock = join(root, ".cache", "locks", name.replaceAll("/", "-"))
  mkdirSync(dirname(lock), { recursive: true })
  while (!take(lock)) await pause(100)
  try {
    return await work()
  } finally {
    rmSync(lock, { force: true })
  }
}

const take = (lock: string): boolean => {
  try {
    writeFileSync(lock, String(process.pid), { flag: "wx" })
    return true
  } catch {
    if (isAbandoned(lock)) rmSync(lock, { force: true })
    return false
  }
}

const isAbandoned = (lock: string): boolean => {
  try {
    // Whoever has just made it may not have written its number yet.
    const holder = Number(readFileSync(lock, "utf8"))
    return holder > 0 && !isRunning(holder)
  } catch {
    return false
  }
}

const isRunning = (id: number): boolean => {
  try {
    return process.kill(id, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ESRCH"
  }
}
