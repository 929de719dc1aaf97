import { hasMark } from "../../foundation/process/endAbandoned.ts"
import type { ServiceRecord } from "./ServiceRecord.ts"

/** In milliseconds. */
const patience = 3_000

/** Another program may have its port or its process id by now, and would hear what is meant for the service. */
export const isAnswering = async (record: ServiceRecord): Promise<boolean> => {
  try {
    return hasMark(record.pid, record.mark) && (await ask(record, "/global/health")).ok
  } catch {
    return false
  }
}

/** Whether an agent works. The record knows of the sessions of the first generation only. */
export const isAtWork = async (record: ServiceRecord): Promise<boolean> => {
  if (record.isWorking) return true
  const response = await ask(record, "/api/session/active")
  const { data = {} } = (await response.json()) as { readonly data?: object }
  return Object.keys(data).length > 0
}

const ask = ({ url, password }: ServiceRecord, path: string) => {
  const authorization = `Basic ${Buffer.from(`tessaret:${password}`).toString("base64")}`
  return fetch(new URL(path, url), { headers: { authorization }, signal: AbortSignal.timeout(patience) })
}
