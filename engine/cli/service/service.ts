/**
 * The engine in the background, one for each state directory. It outlives whoever has started it, and is replaced at the
 * next start when its version or its settings have changed, unless an agent works.
 */
import { spawn } from "node:child_process"
import { randomUUID } from "node:crypto"
import { openSync, readFileSync } from "node:fs"
import { homedir } from "node:os"
import { join } from "node:path"
import { setTimeout as pause } from "node:timers/promises"
import { ENGINE_MARK, endAbandoned, hasMark } from "../../foundation/process/endAbandoned.ts"
import { isAnswering, isAtWork } from "./askService.ts"
import { currentBuild, readRecord, type ServiceRecord, stateFolder } from "./ServiceRecord.ts"

/** Where the service's process prints to. */
const outputFile = join(stateFolder, "service.log")

/** All in milliseconds. Whoever is killed while it starts the service holds up the next one for some seconds only. */
const lockTimes = { staleMs: 3_000, timeoutMs: 14_000 }
const startPatience = 13_000
const endPatience = 5_000
const interval = 50

/** Its address. Two callers at once get the same service. */
export const start = (): Promise<string> =>
  alone(async () => {
    const record = readRecord()
    const isRunning = record !== undefined && (await isAnswering(record))
    if (isRunning && !(await isOutdated(record))) return record.url
    if (isRunning) await end(record)
    // Its commands would go on without it, as would a service that hangs.
    else if (record) endAbandoned(record.mark)
    return launch()
  })

export const status = async (): Promise<string> => {
  const record = readRecord()
  if (!record || !(await isAnswering(record))) return "stopped"
  return `${(await isOutdated(record)) ? "outdated" : "running"} ${record.url}`
}

export const stop = (): Promise<string> =>
  alone(async () => {
    const record = readRecord()
    if (record && (await isAnswering(record))) await end(record)
    return "stopped"
  })

export const requireRecord = (): ServiceRecord => {
  const record = readRecord()
  if (!record) throw new Error("The service has not been started yet")
  return record
}

const alone = async <A>(work: () => Promise<A>) => {
  // Whoever only asks for the status, again and again, needn't load it.
  const { withLock } = await import("../../foundation/lock/Flock.ts")
  return withLock("service", work, { ...lockTimes, dir: join(stateFolder, "locks") })
}

/** Whether another start would replace it. */
const isOutdated = async (record: ServiceRecord) => record.build !== currentBuild() && !(await isAtWork(record))

const end = async ({ pid, mark }: ServiceRecord) => {
  process.kill(pid, "SIGTERM")
  const deadline = Date.now() + endPatience
  while (hasMark(pid, mark) && Date.now() < deadline) await pause(interval)
  if (hasMark(pid, mark)) endAbandoned(mark)
}

const launch = async (): Promise<string> => {
  const [, program = ""] = process.argv
  const output = openSync(outputFile, "w", 0o600)
  const child = spawn(process.execPath, ["--use-system-ca", program, "service", "run"], {
    // The folder of its starter may be one that somebody wants to remove.
    cwd: homedir(),
    detached: true,
    env: { ...process.env, [ENGINE_MARK]: randomUUID() },
    stdio: ["ignore", output, output],
    windowsHide: true,
  })
  child.unref()
  const failure = Promise.withResolvers<never>()
  child.once("error", failure.reject)
  child.once("exit", () => failure.reject(new Error(`The service did not start: ${readFileSync(outputFile, "utf8")}`)))
  try {
    return await Promise.race([untilAnswering(child.pid), failure.promise])
  } catch (error) {
    child.kill("SIGKILL")
    throw error
  }
}

const untilAnswering = async (pid: number | undefined): Promise<string> => {
  for (const deadline = Date.now() + startPatience; Date.now() < deadline; await pause(interval)) {
    const record = readRecord()
    if (record?.pid === pid && record && (await isAnswering(record))) return record.url
  }
  throw new Error("The service did not answer in time")
}
