/** The calls of a running script, as its user sees them. */
import { Effect, Predicate } from "effect"
import type { ToolContext } from "../ToolContext.ts"
import { MAX_SHOWN_INPUTS } from "./limits.ts"
import type { Observers, StartedCall } from "./ToolRuns.ts"

export interface CallRecord {
  readonly tool: string
  readonly status: "running" | "completed" | "error"
  readonly input?: Readonly<Record<string, unknown>>
}

/**
 * A beginning takes precedence over the full input. Whatever isn't a plain record is wrapped, so
 * [1, 2] becomes { input: [1, 2] }.
 */
const fieldsOf = ({ input, beginning }: StartedCall): Readonly<Record<string, unknown>> => {
  if (beginning !== undefined) return { input: `${beginning}…` }
  if (input === null || input === undefined) return {}
  return Predicate.isObject(input) && !Array.isArray(input) ? { ...input } : { input }
}

export const createCallRecords = (publish: ToolContext["metadata"]) => {
  const records: Array<CallRecord> = []
  let room = MAX_SHOWN_INPUTS
  const shown = (call: StartedCall): Pick<CallRecord, "input"> => {
    const input = fieldsOf(call)
    const size = JSON.stringify(input).length
    // An input that doesn't fit is left out whole and uses up no room, so a smaller one may still
    // be shown later: with 100 left, 80 is shown, 30 is not, and 15 is.
    if (Object.keys(input).length === 0 || size > room) return {}
    room -= size
    return { input }
  }
  const change = (index: number, record: CallRecord) =>
    Effect.suspend(() => {
      records[index] = record
      // Publishes a copy, since the array changes with the next call.
      return publish({ title: "execute", metadata: { toolCalls: [...records] } })
    })
  const observers: Observers = {
    onToolCallStart: (call) => change(call.index, { tool: call.name, status: "running", ...shown(call) }),
    onToolCallEnd: (index, outcome) =>
      Effect.suspend(() => {
        // An end without a recorded start publishes nothing.
        const record = records[index]
        return record
          ? change(index, { ...record, status: outcome === "success" ? "completed" : "error" })
          : Effect.void
      }),
  }
  return { records, observers }
}
