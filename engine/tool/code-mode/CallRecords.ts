/** The calls of a running script, as its user sees them. */
import { Effect, Predicate } from "effect"
import type { ToolContext } from "../ToolContext.ts"
import type { Observers, StartedCall } from "./ToolRuns.ts"

export interface CallRecord {
  readonly tool: string
  readonly status: "running" | "completed" | "error"
  readonly input?: Readonly<Record<string, unknown>>
}

/** In letters. The records of all calls are stored again and again while the script runs. */
const MAX_SHOWN_INPUT = 2000

const fieldsOf = (input: unknown): Readonly<Record<string, unknown>> => {
  if (input === null || input === undefined) return {}
  return Predicate.isObject(input) && !Array.isArray(input) ? { ...input } : { input }
}

const shown = (input: unknown): Pick<CallRecord, "input"> => {
  const fields = fieldsOf(input)
  if (Object.keys(fields).length === 0) return {}
  const text = JSON.stringify(fields)
  return { input: text.length > MAX_SHOWN_INPUT ? { input: `${text.slice(0, MAX_SHOWN_INPUT)}…` } : fields }
}

export const createCallRecords = (publish: ToolContext["metadata"]) => {
  const records: Array<CallRecord> = []
  const change = (index: number, record: CallRecord) =>
    Effect.suspend(() => {
      records[index] = record
      return publish({ title: "execute", metadata: { toolCalls: [...records] } })
    })
  const observers: Observers = {
    onToolCallStart: ({ index, name, input }: StartedCall) =>
      change(index, { tool: name, status: "running", ...shown(input) }),
    onToolCallEnd: (index, outcome) =>
      Effect.suspend(() => {
        const record = records[index]
        return record
          ? change(index, { ...record, status: outcome === "success" ? "completed" : "error" })
          : Effect.void
      }),
  }
  return { records, observers }
}
