/** Runs one tool call for a model: with its context, between the hooks of plugins, and to its end whatever happens. */
import type { ToolExecutionOptions } from "ai"
import { Effect } from "effect"
import type * as Agent from "../../agent/Agent.ts"
import * as ContextBridge from "../../foundation/instance/ContextBridge.ts"
import { PartID } from "../../foundation/identifier/PartID.ts"
import { waitForAbort } from "../../foundation/process/waitForAbort.ts"
import type * as Permission from "../../permission/Permission.ts"
import { merge } from "../../permission/PermissionRule.ts"
import type * as Plugin from "../../plugin/Plugin.ts"
import type { Model } from "../../provider/ProviderV1.ts"
import type { WithParts } from "../../session/record/Message.ts"
import type { SessionInfo } from "../../session/record/SessionInfo.ts"
import type * as Tool from "../../tool/Tool.ts"
import type * as SessionProcessor from "../processor/SessionProcessor.ts"
import { toolResultOutput } from "../processor/toolResultOutput.ts"
import { paced } from "./paced.ts"

/** One step of the loop, as its tools see it. */
export interface Turn {
  readonly agent: Agent.Info
  readonly session: Pick<SessionInfo, "id" | "permission">
  readonly model: Model
  readonly processor: Pick<SessionProcessor.Handle, "message" | "admitted" | "updateToolCall" | "completeToolCall">
  /** The user named the agent. */
  readonly bypassAgentCheck: boolean
  readonly messages: ReadonlyArray<WithParts>
  readonly promptOps: Tool.PromptOperations
}

interface Services {
  readonly plugins: Plugin.Interface
  readonly permissions: Permission.Interface
}

export interface Options extends Pick<ToolExecutionOptions<unknown>, "toolCallId" | "abortSignal"> {
  /** The caller sees to the user's consent itself, and the answer doesn't hold the call. */
  readonly isAdmitted?: boolean
}

const neverAborted = new AbortController().signal

export const make = Effect.fnUntraced(function* (turn: Turn, { plugins, permissions }: Services) {
  const { agent, session, model, processor, bypassAgentCheck, messages, promptOps } = turn
  const bridge = yield* ContextBridge.make()
  const { id: messageID, sessionID } = processor.message

  const show = (callID: string, input: Readonly<Record<string, unknown>>) => (progress: Tool.Progress) =>
    processor.updateToolCall(callID, (part) => {
      const { state } = part
      if (state.status !== "pending" && state.status !== "running") return part
      const time = state.status === "running" ? state.time : { start: Date.now() }
      return { ...part, state: { ...state, status: "running", input, time, ...progress } }
    })

  const contextOf = (args: unknown, { toolCallId: callID, abortSignal: abort = neverAborted }: Options) => {
    const progress = paced(show(callID, args as Readonly<Record<string, unknown>>), bridge.fork)
    const context: Tool.Context = {
      sessionID,
      messageID,
      callID,
      abort,
      agent: agent.name,
      messages,
      extra: { model, bypassAgentCheck, promptOps },
      metadata: progress.report,
      // After an abort, a late yes must not let the tool begin.
      ask: (request) =>
        Effect.raceFirst(
          waitForAbort(abort),
          permissions.ask({
            ...request,
            sessionID,
            tool: { messageID, callID },
            ruleset: merge(agent.permission, session.permission ?? []),
          }),
        ).pipe(Effect.orDie),
    }
    return { context, progress }
  }

  const placed = ({ attachments, ...result }: Tool.Result): SessionProcessor.ToolOutput => ({
    ...result,
    ...(attachments && {
      attachments: attachments.map((file) => ({ ...file, id: PartID.ascending(), sessionID, messageID })),
    }),
  })

  /** The second hook gets what `run` gives, and `finish` makes the tool's result of that. */
  const execute =
    <A extends object>(
      tool: string,
      run: (args: unknown, context: Tool.Context) => Effect.Effect<A, unknown>,
      finish: (result: A) => Effect.Effect<SessionProcessor.ToolOutput>,
    ) =>
    (args: unknown, options: Options): Promise<SessionProcessor.ToolOutput> =>
      bridge.promise(
        Effect.gen(function* () {
          if (!options.isAdmitted) yield* processor.admitted(options.toolCallId)
          const { context, progress } = contextOf(args, options)
          const call = { tool, sessionID, callID: options.toolCallId }
          yield* plugins.trigger("tool.execute.before", call, { args })
          const result = yield* Effect.ensuring(run(args, context), progress.flush)
          yield* plugins.trigger("tool.execute.after", { ...call, args }, result)
          // Plugins can give anything, and what isn't valid can't be stored.
          const output = toolResultOutput({ name: tool, result: { type: "json", value: yield* finish(result) } })
          // Here rather than when the stream reports it: nobody may read the stream any more.
          yield* processor.completeToolCall(options.toolCallId, output)
          return output
        }),
      )

  return { execute, placed, session }
})

export type ToolRun = Effect.Success<ReturnType<typeof make>>
