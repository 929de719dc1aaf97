/**
 * The heart of the agent: takes what the user says, and asks the model step after step, with tools in between, until it has
 * answered.
 *
 *     const { info, parts } = yield* prompts.prompt({ sessionID, parts: [{ type: "text", text: "Hello" }] })
 */
import { existsSync } from "node:fs"
import { Context, Effect, Fiber, Latch, Layer, type Scope } from "effect"
import * as Database from "../foundation/database/Database.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as Snapshot from "../project/snapshot/Snapshot.ts"
import { arriving, arrivingOnce } from "../session/arrival.ts"
import * as MessageV2 from "../session/MessageV2.ts"
import type { Message, User, WithParts } from "../session/record/Message.ts"
import * as Session from "../session/Session.ts"
import * as SessionRunState from "../session/SessionRunState.ts"
import * as SessionStatus from "../session/SessionStatus.ts"
import type { PromptOperations } from "../tool/PromptOperations.ts"
import { closeLeftovers } from "./closeLeftovers.ts"
import * as SessionCompaction from "./compaction/SessionCompaction.ts"
import { abortedAnswer } from "./emptyAnswer.ts"
import { inOrder } from "./inOrder.ts"
import { inTurn } from "./inTurn.ts"
import * as NamedCommands from "./NamedCommands.ts"
import * as NextStep from "./NextStep.ts"
import { type CommandInput, LoopInput, type PromptInput, type ShellInput } from "./PromptInput.ts"
import * as PromptParts from "./PromptParts.ts"
import { RefusedPrompt } from "./RefusedPrompt.ts"
import * as SessionRevert from "./SessionRevert.ts"
import * as SessionSummary from "./SessionSummary.ts"
import * as Subtasks from "./Subtasks.ts"
import * as UserMessages from "./UserMessages.ts"
import * as UserShell from "./UserShell.ts"

export * from "./PromptInput.ts"

export interface Interface {
  /** Gives the session's last answer when its run has ended; without a reply, the new message. */
  readonly prompt: (input: PromptInput) => Effect.Effect<WithParts>
  /** Answers what is still to be answered. */
  readonly loop: (input: LoopInput) => Effect.Effect<WithParts>
  /** Returns when the session's work has ended. */
  readonly cancel: (sessionID: SessionID) => Effect.Effect<void>
  readonly shell: (input: ShellInput) => Effect.Effect<WithParts, Session.BusyError>
  readonly command: (input: CommandInput) => Effect.Effect<WithParts>
  readonly resolvePromptParts: PromptParts.Interface["resolvePromptParts"]
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SessionPrompt") {}

const hasEnded = (message: Message) =>
  message.role === "assistant" &&
  message.time.completed !== undefined &&
  (message.error !== undefined || (message.finish !== undefined && message.finish !== "tool-calls"))

/** The agent's first file would make a folder anew that somebody has moved elsewhere. */
const requireFolder = Effect.gen(function* () {
  const directory = yield* InstanceState.directory
  if (existsSync(directory)) return undefined
  const message = `The folder ${directory} is gone. Bring it back, or begin a new session where its files are now.`
  return yield* Effect.die(new RefusedPrompt({ message }))
})

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const database = yield* Database.Service
    const sessions = yield* Session.Service
    const snapshots = yield* Snapshot.Service
    const runs = yield* SessionRunState.Service
    const statuses = yield* SessionStatus.Service
    const steps = yield* NextStep.Service
    const userMessages = yield* UserMessages.Service
    const { resolvePromptParts } = yield* PromptParts.Service
    const reverts = yield* SessionRevert.Service
    const compactions = yield* SessionCompaction.Service
    const subtasks = yield* Subtasks.Service
    const summaries = yield* SessionSummary.Service
    const userShell = yield* UserShell.Service
    const commands = yield* NamedCommands.Service
    const scope: Scope.Scope = yield* Effect.scope

    const lastAssistant = Effect.fnUntraced(function* (sessionID: SessionID) {
      const found =
        (yield* sessions.findMessage(sessionID, ({ info }) => info.role !== "user")) ??
        (yield* sessions.findMessage(sessionID, () => true))
      return found ?? (yield* Effect.die(new Error("Impossible")))
    }, Effect.orDie)

    /** Once for the whole turn, for whoever wants to see them. Large files make it slow. */
    const noteChanges = ({ session, answered }: NextStep.Run) =>
      Effect.forEach(answered, (messageID) => summaries.summarize({ sessionID: session.id, messageID }), {
        discard: true,
      }).pipe(Effect.ignoreCause, Effect.forkIn(scope), Effect.asVoid)

    const run = Effect.fn("SessionPrompt.run")(function* ({ sessionID, toolChoice }: LoopInput) {
      const session = yield* Effect.orDie(sessions.get(sessionID))
      yield* MessageV2.filterCompactedEffect(sessionID).pipe(
        Effect.flatMap((history) => closeLeftovers({ sessions, snapshots }, history)),
        Effect.provideService(Database.Service, database),
      )
      const current: NextStep.Run = {
        session,
        toolChoice,
        promptOps: operations,
        step: 0,
        answered: new Set(),
        vainSummaries: 0,
      }
      const step = Effect.gen(function* () {
        yield* statuses.set(sessionID, { type: "busy" })
        yield* Effect.logInfo("loop", { "session.id": sessionID, step: current.step })
        const work = yield* inTurn(sessionID)(steps.decide(current))
        return yield* work()
      })
      yield* Effect.ensuring(Effect.repeat(step, { while: (goesOn) => goesOn }), noteChanges(current))
      yield* compactions.prune({ sessionID }).pipe(Effect.ignoreCause, Effect.forkIn(scope))
      return yield* lastAssistant(sessionID)
    })

    /**
     * Gives `stopped` if the session is stopped before it has answered. A prompt can come when a run has just made sure that
     * nothing is left to answer: it gets a run of its own.
     */
    const answer = Effect.fnUntraced(function* (input: LoopInput, stopped: Effect.Effect<WithParts>) {
      const { sessionID } = input
      const asked = yield* Effect.orDie(sessions.findMessage(sessionID, ({ info }) => info.role === "user"))
      for (;;) {
        let isOver = false
        const over = (work: Effect.Effect<WithParts>) =>
          Effect.suspend(() => {
            isOver = true
            return work
          })
        const result = yield* runs.ensureRunning(sessionID, over(stopped), over(run(input)))
        if (isOver || !asked || MessageV2.isChronologicallyAfter(result.info, asked.info)) return result
      }
    })

    const loop: Interface["loop"] = Effect.fn("SessionPrompt.loop")((input) =>
      answer(input, lastAssistant(input.sessionID)),
    )

    const accept = Effect.fnUntraced(function* (input: PromptInput) {
      if (!input.noReply) yield* requireFolder
      yield* reverts.cleanup(yield* Effect.orDie(sessions.get(input.sessionID)))
      const message = yield* userMessages.create(input)
      yield* sessions.touch(input.sessionID)
      return message
    })

    /** That of a request which has come before. What a stop ended isn't begun again. */
    const earlierAnswer = Effect.fnUntraced(function* ({ id, sessionID }: User) {
      const found = yield* sessions.findMessage(
        sessionID,
        ({ info }) => info.id === id || (info.role === "assistant" && info.parentID === id),
      )
      return found && hasEnded(found.info) ? found : undefined
    }, Effect.orDie)

    /** Nothing of it may be left to do, or the next prompt would set it off. */
    const closeStopped = Effect.fnUntraced(function* ({ info, parts }: UserMessages.UserMessage) {
      const { id, sessionID, agent, model } = info
      const isAnswer = (message: WithParts) =>
        message.info.role === "assistant" && (message.info.parentID === id || message.info.finish !== undefined)
      const found = yield* sessions.findMessage(sessionID, (message) => message.info.id === id || isAnswer(message))
      if (found && found.info.id !== id) return
      const tasks = parts.filter((part) => part.type === "subtask")
      for (const task of tasks) yield* subtasks.abandon(task, info)
      if (tasks.length === 0) yield* sessions.updateMessage(yield* abortedAnswer(info, agent, model))
    }, Effect.orDie)

    const prompt: Interface["prompt"] = Effect.fn("SessionPrompt.prompt")(function* (input) {
      const { sessionID, noReply, toolChoice } = input
      const message = yield* inOrder(sessionID)(accept(input))
      if (noReply) return message
      const earlier = input.messageID ? yield* earlierAnswer(message.info) : undefined
      if (earlier) return earlier
      const stopped = Effect.andThen(inTurn(sessionID)(closeStopped(message)), lastAssistant(sessionID))
      // Whoever asked can leave, and the prompt is looked after all the same.
      const answering = answer(LoopInput.make({ sessionID, toolChoice }), stopped)
      return yield* Fiber.join(yield* Effect.forkIn(answering, scope))
    }, arrivingOnce)

    const cancel: Interface["cancel"] = Effect.fn("SessionPrompt.cancel")(function* (sessionID) {
      yield* Effect.logInfo("cancel", { "session.id": sessionID })
      yield* runs.cancel(sessionID)
    })

    /** A tool asks when it asks, however long ago the prompt came for which it runs. */
    const operations: PromptOperations = {
      cancel: (sessionID) => arriving(cancel(sessionID)),
      prompt: (input) => arriving(prompt(input)),
      resolvePromptParts,
    }

    return Service.of({
      prompt,
      loop,
      cancel,
      shell: Effect.fn("SessionPrompt.shell")(function* (input) {
        const { sessionID } = input
        const ready = yield* Latch.make()
        return yield* runs.startShell(sessionID, lastAssistant(sessionID), userShell.run(input, ready), ready)
      }),
      command: Effect.fn("SessionPrompt.command")((input) => arrivingOnce(commands.run(input, prompt))),
      resolvePromptParts,
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Database.node,
    Session.node,
    Snapshot.node,
    SessionRunState.node,
    SessionStatus.node,
    NextStep.node,
    UserMessages.node,
    PromptParts.node,
    SessionRevert.node,
    SessionSummary.node,
    SessionCompaction.node,
    Subtasks.node,
    UserShell.node,
    NamedCommands.node,
  ],
})

export const use = serviceUse(Service)
