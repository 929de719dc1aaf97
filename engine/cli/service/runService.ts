import { randomUUID } from "node:crypto"
import type { GlobalEvent } from "../../foundation/event/GlobalBus.ts"
import { ENGINE_MARK } from "../../foundation/process/endAbandoned.ts"
import { loadEngine } from "../loadEngine.ts"
import { serve } from "../serve.ts"
import { isAtWork } from "./askService.ts"
import { currentBuild, readRecord, type ServiceRecord, writeRecord } from "./ServiceRecord.ts"

/** The background service itself. Its record says where it answers, and whether it could be replaced now. */
export const runService = async (): Promise<string> => {
  const build = currentBuild()
  const [mark, password] = [process.env[ENGINE_MARK] ?? "", randomUUID()]
  Object.assign(process.env, { TESSARET_SERVER_USERNAME: "tessaret", TESSARET_SERVER_PASSWORD: password })
  const { url } = await serve({ hostname: "127.0.0.1", port: 0 })
  const { pid, execPath: program } = process
  let record: ServiceRecord = { pid, program, mark, url: url.origin, password, build, isWorking: false }
  writeRecord(record)
  const keep = () => void keepRecord(record).catch(() => {})
  setInterval(keep, keepInterval).unref()
  await followWork((isWorking) => {
    record = { ...record, isWorking }
    keep()
  })
  return url.origin
}

/** In milliseconds. What could not be written, for want of room, is written at the next turn. */
const keepInterval = 5_000

/** Writes a record anew that was lost or has changed. A service that another one has replaced ends once it is at rest. */
const keepRecord = async (record: ServiceRecord) => {
  const found = readRecord()
  if (found && found.pid !== record.pid) {
    if (!(await isAtWork(record))) process.kill(record.pid, "SIGTERM")
  } else if (found?.isWorking !== record.isWorking) writeRecord(record)
}

interface StatusChange {
  readonly sessionID: string
  readonly status: { readonly type: string }
}

/** Tells whenever the first agent begins to work, and when the last one has ended. */
const followWork = async (tell: (isWorking: boolean) => void) => {
  const { GlobalBus } = await loadEngine()
  /** The sessions at work, each with its directory. */
  const working = new Map<string, string | undefined>()

  const note = ({ directory, payload: { type, properties } }: GlobalEvent) => {
    if (type === "session.status") {
      const { sessionID, status } = properties as StatusChange
      if (status.type === "idle") working.delete(sessionID)
      else working.set(sessionID, directory)
    }
    // Nobody says any more what became of its sessions.
    if (type === "server.instance.disposed") {
      for (const [id, place] of working) if (place === directory) working.delete(id)
    }
  }

  GlobalBus.on("event", (event) => {
    const before = working.size > 0
    note(event)
    if (working.size > 0 !== before) tell(!before)
  })
}
