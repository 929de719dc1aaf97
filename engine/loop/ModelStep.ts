/** One step of the loop: the model is asked once, its tools run, and the answer is stored. */
import type { ToolSet } from "ai"
import { Cause, Context, Effect, Layer } from "effect"
import type * as Agent from "../agent/Agent.ts"
import * as Database from "../foundation/database/Database.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as MessageError from "../foundation/MessageError.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { SessionError } from "../foundation/sessionError.ts"
import * as Plugin from "../plugin/Plugin.ts"
import type { Model } from "../provider/ProviderV1.ts"
import * as MessageV2 from "../session/MessageV2.ts"
import type { Assistant, User, WithParts } from "../session/record/Message.ts"
import type { SessionInfo } from "../session/record/SessionInfo.ts"
import * as Session from "../session/Session.ts"
import type { PromptOperations } from "../tool/PromptOperations.ts"
import * as SessionCompaction from "./compaction/SessionCompaction.ts"
import * as Instruction from "../agent/Instruction.ts"
import * as SystemPrompt from "./context/SystemPrompt.ts"
import { lastWords } from "./maxSteps.ts"
import * as SessionProcessor from "./processor/SessionProcessor.ts"
import {
  createStructuredOutputTool,
  STRUCTURED_OUTPUT_SYSTEM_PROMPT,
  STRUCTURED_OUTPUT_TOOL,
  wrongAnswers,
} from "./structuredOutput.ts"
import * as SessionTools from "./tools/SessionTools.ts"

export interface Input {
  /** With the rules of this turn. */
  readonly session: SessionInfo
  readonly user: User
  /** Stored already, still empty. */
  readonly answer: Assistant
  readonly agent: Agent.Info
  readonly model: Model
  readonly history: ReadonlyArray<WithParts>
  /** Counts from 1. */
  readonly step: number
  readonly toolChoice?: "required" | undefined
  readonly compaction: SessionProcessor.Compaction
  readonly promptOps: PromptOperations
}

export interface Interface {
  /** "break" when the turn is over. */
  readonly run: (input: Input) => Effect.Effect<"continue" | "break">
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/ModelStep") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const database = yield* Database.Service
    const sessions = yield* Session.Service
    const plugins = yield* Plugin.Service
    const processors = yield* SessionProcessor.Service
    const tools = yield* SessionTools.Service
    const systemPrompt = yield* SystemPrompt.Service
    const instructions = yield* Instruction.Service
    const compactions = yield* SessionCompaction.Service
    const events = yield* EventV2Bridge.Service

    const systemTexts = Effect.fnUntraced(function* ({ agent, model, session, user }: Input) {
      const skills = yield* systemPrompt.skills(agent)
      const environment = yield* systemPrompt.environment(model)
      const files = yield* instructions.system()
      const servers = yield* systemPrompt.mcp(agent, session.permission)
      const form = user.format?.type === "json_schema" ? STRUCTURED_OUTPUT_SYSTEM_PROMPT : undefined
      return [...environment, ...files, servers, skills, form].filter((text) => text !== undefined)
    })

    const offeredTools = Effect.fnUntraced(function* (
      { session, agent, model, user, history, promptOps }: Input,
      processor: SessionProcessor.Handle,
      capture: (answer: unknown) => void,
    ) {
      const asked = history.findLast(({ info }) => info.role === "user")
      const resolved: ToolSet = yield* tools.resolve({
        agent,
        session,
        model,
        processor,
        bypassAgentCheck: asked?.parts.some(({ type }) => type === "agent") ?? false,
        messages: history,
        promptOps,
      })
      if (user.format?.type !== "json_schema") return resolved
      const { schema } = user.format
      return { ...resolved, [STRUCTURED_OUTPUT_TOOL]: createStructuredOutputTool({ schema, capture }) }
    })

    const modelMessages = Effect.fnUntraced(function* ({ history, model, agent, step }: Input) {
      const output = { messages: [...history] }
      yield* plugins.trigger("experimental.chat.messages.transform", {}, output)
      const messages = yield* MessageV2.toModelMessagesEffect(output.messages, model)
      const isLast = step >= (agent.steps ?? Infinity)
      return isLast ? [...messages, ...lastWords] : messages
    })

    /** What the model has done so far to answer the message. */
    const attempts = Effect.fnUntraced(function* ({ history, user }: Input, { id }: Assistant) {
      const earlier = history.filter(({ info }) => info.role === "assistant" && info.parentID === user.id)
      const latest = yield* Effect.provideService(MessageV2.parts(id), Database.Service, database)
      return { retries: wrongAnswers([...earlier.flatMap(({ parts }) => parts), ...latest]), latest }
    })

    /** An answer that ended well can still not be what was asked for. */
    const shortcoming = Effect.fnUntraced(function* (input: Input, message: Assistant) {
      const { finish, error } = message
      const { format } = input.user
      if (!finish || finish === "unknown" || error) return undefined
      if (finish === "tool-calls" && format?.type !== "json_schema") return undefined
      if (finish === "content-filter") {
        const reason = "The response was blocked by the provider's content filter"
        return new MessageError.ContentFilterError({ message: reason }).toObject()
      }
      if (format?.type !== "json_schema") return undefined
      const { retries, latest } = yield* attempts(input, message)
      const goesOn = latest.some(({ type }) => type === "tool") && retries <= format.retryCount
      if (finish === "tool-calls" && goesOn) return undefined
      const reason = "Model did not produce structured output"
      return new MessageError.StructuredOutputError({ message: reason, retries }).toObject()
    })

    const ask = Effect.fnUntraced(function* (input: Input, processor: SessionProcessor.Handle) {
      const { session, user, agent, model, step } = input
      const { id: sessionID, permission, parentID } = session
      let structured: readonly [unknown] | undefined
      const offered = yield* offeredTools(input, processor, (answer) => {
        structured = [answer]
      })
      const isForced = user.format?.type === "json_schema" || (step === 1 && input.toolChoice === "required")
      const outcome = yield* processor.process({
        user,
        agent,
        permission,
        sessionID,
        parentSessionID: parentID,
        system: yield* systemTexts(input),
        messages: yield* modelMessages(input),
        tools: offered,
        model,
        toolChoice: isForced ? "required" : undefined,
      })
      const { message } = processor
      if (structured) {
        yield* sessions.updateMessage({ ...message, structured: structured[0], finish: message.finish ?? "stop" })
        return "break"
      }
      const error = yield* shortcoming(input, message)
      if (error) {
        yield* sessions.updateMessage({ ...message, error })
        if (error.name === "ContentFilterError") yield* events.publish(SessionError, { sessionID, error })
        return "break"
      }
      if (outcome === "compact") {
        const overflow = message.finish === undefined
        yield* compactions.create({ sessionID, agent: user.agent, model: user.model, auto: true, overflow })
      }
      return outcome === "stop" ? "break" : "continue"
    })

    /** Whatever ends a step before its answer was written is told by the answer itself. */
    const abandon = Effect.fnUntraced(function* (message: Assistant, cause: Cause.Cause<never>) {
      if (message.time.completed !== undefined) return
      const { providerID, sessionID } = message
      const wasStopped = Cause.hasInterruptsOnly(cause)
      const failure = wasStopped ? new DOMException("Aborted", "AbortError") : Cause.squash(cause)
      const error = message.error ?? MessageV2.fromError(failure, { providerID, aborted: wasStopped })
      yield* sessions.updateMessage({ ...message, error, time: { ...message.time, completed: Date.now() } })
      if (!wasStopped) yield* events.publish(SessionError, { sessionID, error })
    })

    return Service.of({
      run: Effect.fnUntraced(function* (input) {
        const { answer, session, model, compaction } = input
        let processor: SessionProcessor.Handle | undefined
        return yield* Effect.gen(function* () {
          processor = yield* processors.create({
            assistantMessage: answer,
            sessionID: session.id,
            model,
            compaction,
          })
          return yield* ask(input, processor)
        }).pipe(
          Effect.onError((cause) => abandon(processor?.message ?? answer, cause)),
          Effect.ensuring(instructions.clear(answer.id)),
        )
      }),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Database.node,
    Session.node,
    Plugin.node,
    SessionProcessor.node,
    SessionTools.node,
    SystemPrompt.node,
    Instruction.node,
    SessionCompaction.node,
    EventV2Bridge.node,
  ],
})
