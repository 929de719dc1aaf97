/** Lets a model write a script that calls the tools of servers, in place of calling them one by one. */
import { Cause, Effect, Schema } from "effect"
import * as Agent from "../../agent/Agent.ts"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import { waitForAbort } from "../../foundation/process/waitForAbort.ts"
import * as MCP from "../../mcp/MCP.ts"
import { merge } from "../../permission/PermissionRule.ts"
import * as Plugin from "../../plugin/Plugin.ts"
import * as Session from "../../session/Session.ts"
import { Refusal } from "../Refusal.ts"
import * as Tool from "../Tool.ts"
import { createAttachedFiles } from "./attachedFiles.ts"
import { createCallRecords } from "./CallRecords.ts"
import { makeSearchTool } from "./catalogue/searchTools.ts"
import type { ToolDefinition } from "./catalogue/ToolDefinition.ts"
import { executeScript } from "./executeScript.ts"
import type { Failure, Result } from "./ExecutionResult.ts"
import { invokeChildTool } from "./invokeChildTool.ts"
import { defaultLimits } from "./limits.ts"
import { projectMcpResult } from "./projectMcpResult.ts"
import { type CatalogueEntry, groupByServer, toolTree, usableTools } from "./serverTools.ts"
import { ToolError } from "./ToolError.ts"

export const CODE_MODE_TOOL = "execute"

const DESCRIPTION = "Run a confined orchestration script with access to connected MCP tools."

export const Parameters = Schema.Struct({
  code: Schema.String.annotate({ description: "Script body executed by the confined interpreter." }),
})

/**
 * Stands in for the script's result when the abort wins the race. Its list of calls is empty
 * because the answer to a cancellation takes them from the records.
 */
const cancelled: Failure = {
  ok: false,
  error: { kind: "ExecutionFailure", message: "Execution cancelled." },
  toolCalls: [],
}

/**
 * Without text the logs stand alone, so an empty answer doesn't begin with blank lines.
 */
const withLogs = (text: string, { logs = [] }: Result): string => {
  if (logs.length === 0) return text
  const log = `Logs:\n${logs.join("\n")}`
  return text ? `${text}\n\n${log}` : log
}

/**
 * Drops suggestions that the message already contains: "Use a." with the suggestions "Use a." and
 * "Use b." gives two lines, not three.
 */
const complaint = ({ message, suggestions = [] }: Failure["error"]): string =>
  [message, ...suggestions.filter((suggestion) => !message.includes(suggestion))].join("\n")

const textOf = (value: unknown): string => (typeof value === "string" ? value : JSON.stringify(value, null, 2))

/** The script reads why a call failed, whatever it was, and can go on. */
const asToolError = (cause: Cause.Cause<unknown>): Effect.Effect<never, ToolError> =>
  Cause.hasInterruptsOnly(cause)
    ? Effect.interrupt
    : Effect.fail(new ToolError({ message: errorMessage(Cause.squash(cause)) }))

export const RivuZidiTool = Tool.define(
  CODE_MODE_TOOL,
  Effect.gen(function* () {
    const agents = yield* Agent.Service
    const mcp = yield* MCP.Service
    const plugins = yield* Plugin.Service
    const sessions = yield* Session.Service

    /** Anew for each script: servers come and go. */
    const catalogue = Effect.fnUntraced(function* ({ agent: name, sessionID }: Tool.Context) {
      const agent = yield* agents.get(name)
      if (!agent) return yield* Effect.die(new Error(`Agent not found: "${name}"`))
      // A session that can't be read ends the tool as a defect, since no script can do anything
      // about it.
      const { permission = [] } = yield* Effect.orDie(sessions.get(sessionID))
      const { tools, servers } = yield* usableTools(mcp, merge(agent.permission, permission))
      return [...groupByServer(tools, servers).values()].flat()
    })

    // Made once for each execution, so all entries share one counter and one collector. Projecting
    // the answer comes before the catch on purpose: when collect throws because the files are too
    // large, that too becomes a ToolError which the script can catch.
    const runnerFor = (context: Tool.Context, collect: (file: Tool.Attachment) => void) => {
      let calls = 0
      return (entry: CatalogueEntry): ToolDefinition["run"] =>
        (input, call) =>
          Effect.suspend(() => {
            // Counts when the call runs, not when its effect is built, because it is inside
            // suspend.
            calls += 1
            // With the callID "call", the first two calls become call/1 and call/2. Without one,
            // the entry's key takes its place, and the number still keeps calls of the same tool
            // apart.
            const callID = `${context.callID ?? entry.key}/${calls}`
            return invokeChildTool({ mcp, plugins }, entry, input ?? {}, { ...context, callID }, call)
          }).pipe(
            Effect.map((answer) => projectMcpResult(answer, collect)),
            Effect.catchCause(asToolError),
          )
    }

    return Tool.info({
      description: DESCRIPTION,
      parameters: Parameters,
      execute: Effect.fn("RivuZidi.execute")(function* ({ code }, context) {
        const { abort } = context
        const { records, observers } = createCallRecords(context.metadata)
        // A function, so that the records are copied at the moment of cancellation and include the
        // calls begun by then.
        const whenCancelled = () => ({
          title: CODE_MODE_TOOL,
          output: cancelled.error.message,
          metadata: { toolCalls: [...records], error: true },
        })
        // Saves looking up the agent, the session and the servers when the abort came first.
        if (abort.aborted) return whenCancelled()
        const attached = createAttachedFiles()
        const tools = toolTree(yield* catalogue(context), runnerFor(context, attached.add))
        // Whichever side ends first decides, and the other is interrupted. A failure of the wait
        // also counts as a cancellation. The search tool is built from the other tools, so it
        // doesn't find itself.
        const result = yield* Effect.raceFirst(
          executeScript(code, [...tools, makeSearchTool(tools)], defaultLimits, observers),
          Effect.orElseSucceed(waitForAbort(abort), () => cancelled),
        )
        if (!result.ok) {
          // Asks the signal instead of comparing with the cancelled result, because the script may
          // also fail by itself while the abort arrives. A script that ended well keeps its answer
          // even then.
          if (abort.aborted) return whenCancelled()
          return yield* new Refusal({ message: withLogs(complaint(result.error), result) })
        }
        // Without files the spread of false adds no attachments key at all.
        return {
          title: CODE_MODE_TOOL,
          output: withLogs(textOf(result.value), result),
          metadata: { toolCalls: [...records] },
          ...(attached.files.length > 0 && { attachments: attached.files }),
        }
      }),
    })
  }),
)
