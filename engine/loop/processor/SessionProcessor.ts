/**
 * Turns one call to a model into the parts of one answer, tries again when a call fails for a reason that may pass, and says
 * how the conversation goes on:
 *
 *     const answer = yield* processor.create({ assistantMessage, sessionID, model })
 *     const outcome = yield* answer.process({ messages, tools, … })
 */
import { Cause, Context, Effect, Layer, Stream } from "effect"
import * as Agent from "../../agent/Agent.ts"
import * as Config from "../../config/Config.ts"
import * as Database from "../../foundation/database/Database.ts"
import { errorMessage, errorWithCauses } from "../../foundation/error/errorFormat.ts"
import * as EventV2Bridge from "../../foundation/event/EventV2Bridge.ts"
import type { PartID } from "../../foundation/identifier/PartID.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as MessageError from "../../foundation/MessageError.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { SessionError } from "../../foundation/sessionError.ts"
import type { EventOf, LLMEvent } from "../../llm/LLMEvent.ts"
import * as Permission from "../../permission/Permission.ts"
import * as Plugin from "../../plugin/Plugin.ts"
import * as Snapshot from "../../project/snapshot/Snapshot.ts"
import type { Model } from "../../provider/ProviderV1.ts"
import * as MessageV2 from "../../session/MessageV2.ts"
import type { Assistant } from "../../session/record/Message.ts"
import type { ToolPart } from "../../session/record/Part.ts"
import * as Session from "../../session/Session.ts"
import * as SessionStatus from "../../session/SessionStatus.ts"
import * as LLM from "../call/LLM.ts"
import * as Images from "../Images.ts"
import { isOverflow } from "../retry/overflow.ts"
import * as SessionRetry from "../retry/SessionRetry.ts"
import { ProviderFailure, ToolInSummary } from "./failures.ts"
import { isRepeatedCall } from "./isRepeatedCall.ts"
import { normalizeAttachments } from "./normalizeAttachments.ts"
import * as Steps from "./Steps.ts"
import * as StreamedTexts from "./StreamedTexts.ts"
import * as ToolCalls from "./ToolCalls.ts"
import { toolResultOutput } from "./toolResultOutput.ts"

export { DOOM_LOOP_THRESHOLD } from "./isRepeatedCall.ts"
export type { ToolOutput } from "./ToolCalls.ts"

/** "stop" means that the session waits for its user now. */
export type Outcome = "continue" | "compact" | "stop"

/** When a summary of the conversation is worth trying. */
export interface Compaction {
  /** The answer came, but fills the model's context. */
  readonly whenFull: boolean
  /** The provider refused the request as too long. */
  readonly whenRefused: boolean
}

export interface CreateInput {
  /** Stored already. */
  readonly assistantMessage: Assistant
  readonly sessionID: SessionID
  readonly model: Model
  readonly compaction?: Compaction
}

export interface Handle {
  /** The answer as it stands. */
  readonly message: Assistant
  /** Returns when the tool of a call may begin: the user can have a say in it first. */
  readonly admitted: (callID: string) => Effect.Effect<void>
  /** Changes the part of a call. Gives it as it stands then, or nothing if there is no such call any more. */
  readonly updateToolCall: (callID: string, update: (part: ToolPart) => ToolPart) => Effect.Effect<ToolPart | undefined>
  /** Stores what a tool gave. It counts once, so the model's stream can report it too. */
  readonly completeToolCall: (callID: string, output: ToolCalls.ToolOutput) => Effect.Effect<void>
  /** To be called once. */
  readonly process: (input: LLM.StreamInput) => Effect.Effect<Outcome>
}

export interface Interface {
  readonly create: (input: CreateInput) => Effect.Effect<Handle>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SessionProcessor") {}

const always: Compaction = { whenFull: true, whenRefused: true }

/** The user said no, without telling what to do instead. */
const isPlainRejection = (error: unknown) =>
  error instanceof Permission.RejectedError ||
  (typeof error === "object" && error !== null && "_tag" in error && error._tag === "QuestionRejectedError")

type Handlers = {
  readonly [Type in LLMEvent["type"]]?: (
    event: Extract<LLMEvent, { readonly type: Type }>,
  ) => Effect.Effect<unknown, unknown>
}

/** An answer that is being written. */
interface Answer {
  message: Assistant
  /** The loop stops after this answer, for the user doesn't want it to go on. */
  isBlocked: boolean
  needsCompaction: boolean
  /** What the current attempt wrote since the last step ended. */
  unfinished: Array<PartID>
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const sessions = yield* Session.Service
    const config = yield* Config.Service
    const plugins = yield* Plugin.Service
    const snapshots = yield* Snapshot.Service
    const agents = yield* Agent.Service
    const llm = yield* LLM.Service
    const permissions = yield* Permission.Service
    const statuses = yield* SessionStatus.Service
    const images = yield* Images.Service
    const events = yield* EventV2Bridge.Service
    const database = yield* Database.Service

    /** Asks the user when the model makes the same call again and again. */
    const checkForLoop = Effect.fnUntraced(function* (
      { id, sessionID, agent }: Assistant,
      tool: string,
      input: object,
    ) {
      const parts = yield* Effect.provideService(MessageV2.parts(id), Database.Service, database)
      if (!isRepeatedCall(parts, tool, input)) return
      yield* permissions.ask({
        permission: "doom_loop",
        patterns: [tool],
        sessionID,
        metadata: { tool, input },
        always: [tool],
        ruleset: (yield* agents.get(agent))?.permission ?? [],
      })
    })

    const writersOf = Effect.fnUntraced(function* ({ assistantMessage, model }: CreateInput) {
      const calls = ToolCalls.make(sessions, assistantMessage)
      return {
        calls,
        texts: StreamedTexts.make(sessions, plugins, assistantMessage),
        steps: yield* Steps.make({ sessions, snapshots }, assistantMessage, model),
        complete: (callID: string, output: ToolCalls.ToolOutput) =>
          Effect.flatMap(normalizeAttachments(output, images), (normalized) => calls.complete(callID, normalized)),
      }
    })

    type Writers = Effect.Success<ReturnType<typeof writersOf>>

    const handlersOf = (
      answer: Answer,
      { calls, texts, steps, complete }: Writers,
      { model, compaction = always }: CreateInput,
    ): Handlers => {
      const noted = (part: { readonly id: PartID } | undefined) => {
        if (part) answer.unfinished.push(part.id)
      }
      const refuseInSummary = ({ name }: { readonly name: string }) =>
        answer.message.summary ? new ToolInSummary({ tool: name }) : Effect.void

      const fail = Effect.fnUntraced(function* (callID: string, error: unknown) {
        if (!(yield* calls.fail(callID, error)) || !isPlainRejection(error)) return
        answer.isBlocked = (yield* config.get()).experimental?.continue_loop_on_deny !== true
      })

      const finishStep = Effect.fnUntraced(function* (event: EventOf<"stepFinish">) {
        yield* texts.finishAllReasoning
        answer.message = yield* steps.finish(answer.message, event)
        answer.unfinished = []
        yield* steps.storePatch()
        const { summary, tokens } = answer.message
        if (summary || !compaction.whenFull) return
        answer.needsCompaction = isOverflow({ cfg: yield* config.get(), tokens, model })
      })

      return {
        "reasoning-start": (event) => Effect.map(texts.startReasoning(event), noted),
        "reasoning-delta": texts.growReasoning,
        "reasoning-end": texts.endReasoning,
        "text-start": (event) => Effect.map(texts.startText(event), noted),
        "text-delta": texts.growText,
        "text-end": texts.endText,
        "tool-input-start": (event) => Effect.andThen(refuseInSummary(event), calls.ensure(event)),
        "tool-input-delta": calls.ensure,
        "tool-input-end": calls.ensure,
        "tool-call": Effect.fnUntraced(function* (event) {
          yield* refuseInSummary(event)
          yield* checkForLoop(answer.message, event.name, yield* calls.start(event))
          yield* calls.admit(event.id)
        }),
        "tool-result": (event) =>
          event.result.type === "error"
            ? fail(event.id, event.result.value)
            : complete(event.id, toolResultOutput(event)),
        "tool-error": ({ id, error, message }) => fail(id, error ?? new ProviderFailure({ message })),
        "provider-error": ({ message }) => new ProviderFailure({ message }),
        "step-start": () => Effect.map(steps.start(), noted),
        "step-finish": finishStep,
      }
    }

    const halt = Effect.fnUntraced(function* (
      answer: Answer,
      { compaction = always }: CreateInput,
      failure: unknown,
      error: MessageError.Info,
    ) {
      const { id: messageID, sessionID, summary } = answer.message
      const facts = {
        "session.id": sessionID,
        messageID,
        error: errorMessage(failure),
        stack: errorWithCauses(failure),
      }
      yield* Effect.logError("process", facts)
      const isTooLong = MessageError.ContextOverflowError.isInstance(error)
      if (isTooLong) {
        const isAutomatic = (yield* config.get()).compaction?.auto !== false
        answer.needsCompaction = summary === true || (isAutomatic && compaction.whenRefused)
        // Clients hear of it only if a summary doesn't help.
        if (answer.needsCompaction) return
      }
      answer.message = { ...answer.message, error, ...(isTooLong && { finish: "error" }) }
      yield* events.publish(SessionError, { sessionID, error })
    })

    const create: Interface["create"] = Effect.fn("SessionProcessor.create")(function* (input) {
      const { sessionID, model, assistantMessage } = input
      const answer: Answer = {
        message: assistantMessage,
        isBlocked: false,
        needsCompaction: false,
        unfinished: [],
      }
      const writers = yield* writersOf(input)
      const { calls, texts, steps } = writers
      const handlers = handlersOf(answer, writers, input)
      const handle = (event: LLMEvent) =>
        (handlers[event.type] as ((event: LLMEvent) => Effect.Effect<unknown, unknown>) | undefined)?.(event) ??
        Effect.void

      /** A new attempt begins the answer anew. */
      const forgetAttempt = Effect.gen(function* () {
        texts.forget()
        yield* calls.forget()
        const parts = answer.unfinished
        answer.unfinished = []
        for (const partID of parts) yield* sessions.removePart({ sessionID, messageID: assistantMessage.id, partID })
      })

      const parse = (error: unknown, aborted = false) =>
        MessageV2.fromError(error, { providerID: model.providerID, aborted })

      const attempt = Effect.fnUntraced(
        function* (request: LLM.StreamInput) {
          yield* forgetAttempt
          yield* statuses.set(sessionID, { type: "busy" })
          yield* Stream.runForEachWhile(llm.stream(request), (event) =>
            Effect.map(handle(event), () => !answer.needsCompaction),
          )
        },
        Effect.catchCause((cause) =>
          Cause.hasInterruptsOnly(cause) ? Effect.interrupt : Effect.fail(Cause.squash(cause)),
        ),
        Effect.onInterrupt(() => {
          const abort = new DOMException("Aborted", "AbortError")
          return answer.message.error ? Effect.void : halt(answer, input, abort, parse(abort, true))
        }),
      )

      const cleanUp = Effect.gen(function* () {
        yield* steps.storePatch()
        yield* texts.close()
        yield* calls.close()
        const { message } = answer
        answer.message = yield* sessions.updateMessage({ ...message, time: { ...message.time, completed: Date.now() } })
      })

      const retries = SessionRetry.policy({
        provider: model.providerID,
        parse,
        set: (report) => statuses.set(sessionID, { type: "retry", ...report }),
      })

      return {
        get message() {
          return answer.message
        },
        admitted: calls.admitted,
        updateToolCall: calls.update,
        completeToolCall: writers.complete,
        process: Effect.fn("SessionProcessor.process")(function* (request) {
          yield* Effect.logInfo("process", { "session.id": sessionID, messageID: assistantMessage.id })
          yield* attempt(request).pipe(
            Effect.retry(retries),
            Effect.catch((failure) => halt(answer, input, failure, parse(failure))),
            Effect.ensuring(cleanUp),
          )
          if (answer.needsCompaction) return "compact"
          return answer.isBlocked || answer.message.error ? "stop" : "continue"
        }),
      }
    })

    return Service.of({ create })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Session.node,
    Config.node,
    Plugin.node,
    Snapshot.node,
    Agent.node,
    LLM.node,
    Permission.node,
    SessionStatus.node,
    Images.node,
    EventV2Bridge.node,
    Database.node,
  ],
})

export const use = serviceUse(Service)
