/** Work that a user's message hands to another agent, run as if the model had called the task tool. */
import { Cause, Context, Effect, Exit, Layer } from "effect"
import type * as Agent from "../agent/Agent.ts"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import * as Identifier from "../foundation/identifier/Identifier.ts"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import { PartID } from "../foundation/identifier/PartID.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { LLMEvent } from "../llm/LLMEvent.ts"
import * as Permission from "../permission/Permission.ts"
import { merge } from "../permission/PermissionRule.ts"
import * as Plugin from "../plugin/Plugin.ts"
import type { Model } from "../provider/ProviderV1.ts"
import type { Assistant, User, WithParts } from "../session/record/Message.ts"
import type { SubtaskPart } from "../session/record/Part.ts"
import type { SessionInfo } from "../session/record/SessionInfo.ts"
import { messageTime } from "../session/messageTime.ts"
import * as Session from "../session/Session.ts"
import type { PromptOperations } from "../tool/PromptOperations.ts"
import type * as Tool from "../tool/Tool.ts"
import * as ToolRegistry from "../tool/ToolRegistry.ts"
import { abortedAnswer, emptyAnswer } from "./emptyAnswer.ts"
import { inTurn } from "./inTurn.ts"
import * as ToolCalls from "./processor/ToolCalls.ts"
import * as PromptChoices from "./PromptChoices.ts"

interface Input {
  readonly task: SubtaskPart
  /** That of the turn. */
  readonly model: Model
  readonly lastUser: User
  readonly session: SessionInfo
  readonly history: ReadonlyArray<WithParts>
  readonly promptOps: PromptOperations
}

export interface Interface {
  /** However it ends, the session has an answer to it afterwards that has a `finish`, and isn't asked for it again. */
  readonly run: (input: Input) => Effect.Effect<void>
  /** The same answer to one that was stopped before it began. */
  readonly abandon: (task: SubtaskPart, user: User) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Subtasks") {}

/** The answer that stands for the work, with its one call. */
interface Call {
  readonly answer: Assistant
  readonly calls: ToolCalls.ToolCalls
  readonly callID: string
}

const argumentsOf = ({ prompt, description, agent, command }: SubtaskPart) => ({
  prompt,
  description,
  subagent_type: agent,
  ...(command !== undefined && { command }),
})

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const choices = yield* PromptChoices.Service
    const permissions = yield* Permission.Service
    const plugins = yield* Plugin.Service
    const registry = yield* ToolRegistry.Service
    const sessions = yield* Session.Service

    const begin = Effect.fnUntraced(function* (task: SubtaskPart, empty: Assistant) {
      const answer = yield* sessions.updateMessage(empty)
      const calls = ToolCalls.make(sessions, answer)
      const callID = Identifier.ascending("tool")
      yield* calls.start(LLMEvent.toolCall({ id: callID, name: "task", input: argumentsOf(task) }))
      return { answer, calls, callID }
    })

    /** The call ends before its answer does: an answer that has ended isn't looked at again. */
    const end = Effect.fnUntraced(function* ({ answer, calls, callID }: Call, result: ToolCalls.ToolOutput | string) {
      yield* typeof result === "string" ? calls.fail(callID, result) : calls.complete(callID, result)
      const time = { ...answer.time, completed: Date.now() }
      yield* sessions.updateMessage({ ...answer, finish: "tool-calls", time })
    })

    const answerTo = ({ task, model, lastUser }: Input) => {
      const { providerID, modelID } = task.model ?? { providerID: model.providerID, modelID: model.id }
      const { variant } = lastUser.model
      return emptyAnswer(sessions, lastUser, task.agent, { providerID, modelID, variant })
    }

    const contextOf = (
      { session, history, promptOps }: Input,
      { answer, calls, callID }: Call,
      agent: Agent.Info,
      abort: AbortSignal,
    ): Tool.Context => ({
      sessionID: session.id,
      messageID: answer.id,
      callID,
      agent: agent.name,
      abort,
      messages: history,
      // The user chose the agent, and the files that the task speaks of.
      extra: { bypassAgentCheck: true, bypassCwdCheck: true, promptOps },
      metadata: (progress) =>
        Effect.asVoid(
          calls.update(callID, (part) =>
            part.state.status === "running" ? { ...part, state: { ...part.state, ...progress } } : part,
          ),
        ),
      ask: (request) =>
        permissions
          .ask({ ...request, sessionID: session.id, ruleset: merge(agent.permission, session.permission ?? []) })
          .pipe(Effect.orDie),
    })

    const execute = Effect.fnUntraced(function* (input: Input, call: Call, agent: Agent.Info) {
      const { id: messageID, sessionID } = call.answer
      const hook = { tool: "task", sessionID, callID: call.callID }
      const args = argumentsOf(input.task)
      yield* plugins.trigger("tool.execute.before", hook, { args })
      const { task } = yield* registry.named()
      const result = yield* task.execute(args, contextOf(input, call, agent, yield* Effect.abortSignal))
      yield* plugins.trigger("tool.execute.after", { ...hook, args }, result)
      const attachments = result.attachments?.map((file) => ({ ...file, id: PartID.ascending(), sessionID, messageID }))
      return { ...result, attachments }
    }, Effect.scoped)

    const explain = Effect.fnUntraced(function* ({ agent, description }: SubtaskPart, cause: Cause.Cause<unknown>) {
      if (Cause.hasInterruptsOnly(cause)) return yield* Effect.interrupt
      const error = errorMessage(Cause.squash(cause))
      yield* Effect.logError("subtask execution failed", { error, agent, description })
      return `Tool execution failed: ${error}`
    })

    /** The turn goes on under the same conditions. */
    const goOn = Effect.fnUntraced(function* (lastUser: User) {
      const message = yield* sessions.updateMessage<User>({
        ...lastUser,
        id: MessageID.ascending(),
        time: { created: yield* messageTime(sessions, lastUser.sessionID) },
        summary: undefined,
      })
      yield* sessions.updatePart({
        id: PartID.ascending(),
        messageID: message.id,
        sessionID: message.sessionID,
        type: "text",
        text: "Summarize the task tool output above and continue with your task.",
        synthetic: true,
      })
    })

    const work = Effect.fnUntraced(function* (input: Input, call: Call) {
      const { task, session, lastUser } = input
      if (task.model) yield* choices.model(session.id, task.model)
      const agent = yield* choices.agent(session.id, task.agent)
      const result = yield* Effect.catchCause(execute(input, call, agent), (cause) => explain(task, cause))
      yield* end(call, result)
      if (task.command !== undefined) yield* inTurn(session.id)(goOn(lastUser))
    })

    return Service.of({
      run: Effect.fn("SessionPrompt.handleSubtask")((input) =>
        Effect.acquireUseRelease(
          Effect.flatMap(answerTo(input), (answer) => begin(input.task, answer)),
          (call) => work(input, call),
          (call, exit) => {
            if (Exit.isSuccess(exit)) return Effect.void
            const { cause } = exit
            const reason = `Tool execution failed: ${errorMessage(Cause.squash(cause))}`
            return end(call, Cause.hasInterruptsOnly(cause) ? "Cancelled" : reason)
          },
        ),
      ),
      abandon: Effect.fnUntraced(function* (task, user) {
        const answer = yield* abortedAnswer(user, task.agent, { ...user.model, ...task.model })
        yield* end(yield* begin(task, answer), "Cancelled")
      }),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [PromptChoices.node, Permission.node, Plugin.node, ToolRegistry.node, Session.node],
})
