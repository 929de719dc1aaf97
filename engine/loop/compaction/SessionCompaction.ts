/**
 * Keeps long conversations within what a model can read: a summary takes the place of their older part, and old outputs of
 * tools are left out.
 */
import { Context, Effect, Layer } from "effect"
import * as Config from "../../config/Config.ts"
import * as RuntimeFlags from "../../foundation/environment/RuntimeFlags.ts"
import * as EventV2Bridge from "../../foundation/event/EventV2Bridge.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import { PartID } from "../../foundation/identifier/PartID.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as MessageError from "../../foundation/MessageError.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { SessionError } from "../../foundation/sessionError.ts"
import * as Plugin from "../../plugin/Plugin.ts"
import { buildPrompt } from "../../prompt/prompts.ts"
import * as Provider from "../../provider/Provider.ts"
import * as MessageV2 from "../../session/MessageV2.ts"
import type { Assistant, User, WithParts } from "../../session/record/Message.ts"
import type { CompactionPart } from "../../session/record/Part.ts"
import type { Tokens } from "../../session/record/Tokens.ts"
import { messageTime } from "../../session/messageTime.ts"
import * as Session from "../../session/Session.ts"
import { emptyAnswer } from "../emptyAnswer.ts"
import { inTurn } from "../inTurn.ts"
import * as SessionProcessor from "../processor/SessionProcessor.ts"
import * as PromptChoices from "../PromptChoices.ts"
import { isOverflow } from "../retry/overflow.ts"
import { continuation, replayed } from "./continuation.ts"
import { type Plan, planCompaction } from "./plan.ts"
import { outputsToPrune } from "./pruneOutputs.ts"
import { selectTail } from "./selectTail.ts"
import * as SessionCompactionEvent from "./sessionCompactionEvent.ts"

export { PRUNE_MINIMUM, PRUNE_PROTECT } from "./pruneOutputs.ts"
export * as Event from "./sessionCompactionEvent.ts"

/** The request for a summary reads at most so much of each tool's output. */
const TOOL_OUTPUT_MAX_CHARS = 2000

/**
 * `agent` and `model` go into the user message that `create` stores, where `process` finds them
 * again. `auto` and `overflow` go into its compaction part.
 */
export interface CreateInput {
  readonly sessionID: SessionID
  readonly agent: string
  readonly model: User["model"]
  /** The conversation goes on by itself afterwards. */
  readonly auto: boolean
  /** The provider refused the last request as too long. */
  readonly overflow?: boolean | undefined
}

/**
 * `messages` must contain the message named by `parentID`, and that must be one of the user's
 * side; otherwise `process` dies.
 */
export interface ProcessInput {
  /** As the loop sees the conversation. */
  readonly messages: ReadonlyArray<WithParts>
  /** The request for the summary. */
  readonly parentID: MessageID
  readonly sessionID: SessionID
  readonly auto: boolean
  readonly overflow?: boolean | undefined
}

/**
 * `create` only stores a request. No summary is written until `process` gets the id of that
 * message as its `parentID`.
 */
export interface Interface {
  readonly isOverflow: (input: { readonly tokens: Tokens; readonly model: Provider.Model }) => Effect.Effect<boolean>
  /** Clears old outputs of tools, if the user wants that. */
  readonly prune: (input: { readonly sessionID: SessionID }) => Effect.Effect<void>
  /** Writes the summary. */
  readonly process: (input: ProcessInput) => Effect.Effect<"continue" | "stop">
  /** Asks the loop for a summary. */
  readonly create: (input: CreateInput) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SessionCompaction") {}

/**
 * The services are taken once, when the layer is built, and so is `outputTokenMax`. The
 * configuration is read anew wherever a method needs it, so changes to it count from the next call
 * on.
 */
export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const sessions = yield* Session.Service
    const plugins = yield* Plugin.Service
    const processors = yield* SessionProcessor.Service
    const choices = yield* PromptChoices.Service
    const providers = yield* Provider.Service
    const events = yield* EventV2Bridge.Service
    const { outputTokenMax } = yield* RuntimeFlags.Service

    // The message is written before its parts, and these one by one in their order, so no part is
    // stored ahead of the message that it points to.
    const store = ({ info, parts }: WithParts) =>
      inTurn(info.sessionID)(
        Effect.gen(function* () {
          yield* sessions.updateMessage(info)
          for (const part of parts) yield* sessions.updatePart(part)
        }),
      )

    /** The older conversation as the model gets it, with what is asked of it at the end. */
    const requestOf = Effect.fnUntraced(function* (
      sessionID: SessionID,
      { previousSummary }: Plan,
      head: ReadonlyArray<WithParts>,
      model: Provider.Model,
    ) {
      // Plugins may add to `context` or set a `prompt` of their own. The values that come back
      // from the trigger are the ones used.
      const hook = { context: [] as Array<string>, prompt: undefined as string | undefined }
      const { prompt, context } = yield* plugins.trigger("experimental.session.compacting", { sessionID }, hook)
      // Plugins may change these messages in place, and what the trigger returns is ignored. The
      // deep copy keeps such changes out of the messages that the caller still holds.
      const copy = { messages: structuredClone([...head]) }
      yield* plugins.trigger("experimental.chat.messages.transform", {}, copy)
      const conversation = yield* MessageV2.toModelMessagesEffect(copy.messages, model, {
        stripMedia: true,
        toolOutputMaxChars: TOOL_OUTPUT_MAX_CHARS,
      })
      // A plugin's prompt replaces the built one entirely: neither the previous summary nor the
      // added context gets into the request then, unless the plugin wrote them there.
      const text = prompt ?? buildPrompt({ previousSummary, context })
      return [...conversation, { role: "user" as const, content: [{ type: "text" as const, text }] }]
    })

    // The answer carries the model that writes the summary, but the variant of the user's model.
    // `summary: true` tells it from ordinary answers; it counts as complete only once it has
    // `finish` and no error.
    const emptySummary = Effect.fnUntraced(function* (user: User, { providerID, id: modelID }: Provider.Model) {
      const { variant } = user.model
      const answer = yield* emptyAnswer(sessions, user, "compaction", { providerID, modelID, variant })
      return yield* sessions.updateMessage<Assistant>({ ...answer, summary: true })
    })

    // With a replay, the refused prompt was already left out of the request, so the older history
    // alone is too long. The error stored in the message keeps `planCompaction` from taking it for
    // a finished summary later.
    const giveUp = Effect.fnUntraced(function* (summary: Assistant, { replay }: Plan) {
      const message = replay
        ? "Conversation history too large to compact - exceeds model context limit"
        : "Session too large to compact - context exceeds model limit even after stripping media"
      const error = new MessageError.ContextOverflowError({ message }).toObject()
      yield* sessions.updateMessage({ ...summary, error, finish: "error" })
      yield* events.publish(SessionError, { sessionID: summary.sessionID, error })
    })

    // A prompt to be replayed comes first, and plugins have no say in it. They can only turn off
    // the continuation, which is the text that nobody typed.
    const goOn = Effect.fnUntraced(function* (plan: Plan, overflow: boolean, created: number) {
      if (plan.replay) return yield* store(replayed(plan.replay, overflow, created))
      const { sessionID, agent, model } = plan.request.info
      const provider = yield* providers.getProvider(model.providerID)
      const input = {
        sessionID,
        agent,
        model: yield* choices.model(sessionID, model),
        provider: { source: provider?.source, info: provider, options: provider?.options },
        message: plan.request.info,
        overflow,
      }
      const { enabled } = yield* plugins.trigger("experimental.compaction.autocontinue", input, { enabled: true })
      if (enabled) yield* store(continuation(plan, overflow, created))
    })

    // The plan decides what is summarised and what comes again. Then the tail is chosen, an empty
    // summary is stored and filled by the processor, and at last the conversation is set going
    // again if `auto` is set.
    const process = Effect.fn("SessionCompaction.process")(function* (input: ProcessInput) {
      const { messages, parentID, sessionID, auto, overflow = false } = input
      const plan = planCompaction({ messages, parentID, auto, overflow })
      // A wrong `parentID` is a mistake of the caller, so it ends as a defect and not as an error
      // that callers are expected to handle.
      if (!plan) return yield* Effect.die(new Error(`Compaction parent must be a user message: ${parentID}`))
      const { request, part } = plan
      const agent = yield* choices.agent(sessionID, "compaction")
      // A model set for the compaction agent wins; otherwise the one from the request for the
      // summary writes it.
      const model = yield* choices.model(sessionID, agent.model ?? request.info.model)
      // What comes again after the summary must not stay before it as well.
      const { head, tail_start_id } = plan.replay
        ? { head: plan.history, tail_start_id: undefined }
        : yield* selectTail(plan.history, yield* config.get(), model)
      const conversation = yield* requestOf(sessionID, plan, head, model)
      const summary = yield* processors.create({
        assistantMessage: yield* emptySummary(request.info, model),
        sessionID,
        model,
      })
      // Ahead of everything that the user says while the summary is written.
      const next = yield* messageTime(sessions, sessionID)
      // Without tools the model has nothing to call and can only write. Its instructions are the
      // last message of `conversation`, so `system` stays empty.
      const outcome = yield* summary.process({
        user: request.info,
        agent,
        sessionID,
        tools: {},
        system: [],
        messages: conversation,
        model,
      })
      // Here the request for the summary was itself too long. Another summary would meet the same
      // history, so the loop is told to stop.
      if (outcome === "compact") {
        yield* giveUp(summary.message, plan)
        return "stop"
      }
      // The part remembers where the kept tail begins. It is written only if that changed, and not
      // at all with a replay, which leaves `tail_start_id` undefined.
      if (part && tail_start_id !== undefined && part.tail_start_id !== tail_start_id)
        yield* sessions.updatePart<CompactionPart>({ ...part, tail_start_id })
      if (outcome === "continue" && auto) yield* goOn(plan, overflow, next)
      if (summary.message.error) return "stop"
      // This comes after `goOn`, so whoever hears the event finds the continuation or the replay
      // already stored. Summaries that failed aren't announced.
      if (outcome === "continue") yield* events.publish(SessionCompactionEvent.Compacted, { sessionID })
      return outcome
    })

    return Service.of({
      isOverflow: Effect.fn("SessionCompaction.isOverflow")((input) =>
        Effect.map(config.get(), (cfg) => isOverflow({ cfg, outputTokenMax, ...input })),
      ),
      process,
      create: Effect.fn("SessionCompaction.create")(function* ({ sessionID, agent, model, auto, overflow }) {
        // The id is made ahead because the message and its part both need it.
        const id = MessageID.ascending()
        yield* store({
          info: {
            id,
            role: "user",
            sessionID,
            agent,
            model,
            time: { created: yield* messageTime(sessions, sessionID) },
          },
          parts: [{ id: PartID.ascending(), messageID: id, sessionID, type: "compaction", auto, overflow }],
        })
      }),
      prune: Effect.fn("SessionCompaction.prune")(function* ({ sessionID }) {
        // Clearing must be asked for: a missing setting counts as off.
        if ((yield* config.get()).compaction?.prune !== true) return
        yield* Effect.logInfo("pruning")
        // If the messages can't be read, the list is empty and nothing is cleared; the caller sees
        // no failure.
        const messages = yield* Effect.orElseSucceed(sessions.messages({ sessionID }), () => [])
        const { parts, cleared, total } = outputsToPrune(messages)
        yield* Effect.logInfo("found", { pruned: cleared, total })
        for (const part of parts) {
          if (part.state.status !== "completed") continue
          // Only a time is added, and the output stays in the record. Requests to the model then
          // show a short note in its place.
          const time = { ...part.state.time, compacted: Date.now() }
          yield* sessions.updatePart({ ...part, state: { ...part.state, time } })
        }
        if (parts.length > 0) yield* Effect.logInfo("pruned", { count: parts.length })
      }),
    })
  }),
)

/**
 * These are the eight services that the layer takes above. One more taken there needs its node
 * here as well.
 */
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Config.node,
    Session.node,
    Plugin.node,
    SessionProcessor.node,
    PromptChoices.node,
    Provider.node,
    EventV2Bridge.node,
    RuntimeFlags.node,
  ],
})

export const use = serviceUse(Service)
