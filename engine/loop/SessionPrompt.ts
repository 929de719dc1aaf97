/**
 * The heart of the agent: takes what the user says, and asks the model step after step, with tools in between, until it has
 * answered.
 *
 *     const { info, parts } = yield* prompts.prompt({ sessionID, parts: [{ type: "text", text: "Hello" }] })
 */
import { Context, Effect, Latch, Layer, type Scope } from "effect"
import * as Database from "../foundation/database/Database.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as MessageV2 from "../session/MessageV2.ts"
import type { WithParts } from "../session/record/Message.ts"
import * as Session from "../session/Session.ts"
import * as SessionRunState from "../session/SessionRunState.ts"
import * as SessionStatus from "../session/SessionStatus.ts"
import type { PromptOperations } from "../tool/PromptOperations.ts"
import { closeLeftovers } from "./closeLeftovers.ts"
import * as SessionCompaction from "./compaction/SessionCompaction.ts"
import { inTurn } from "./inTurn.ts"
import * as NamedCommands from "./NamedCommands.ts"
import * as NextStep from "./NextStep.ts"
import { type CommandInput, LoopInput, type PromptInput, type ShellInput } from "./PromptInput.ts"
import * as PromptParts from "./PromptParts.ts"
import * as SessionRevert from "./SessionRevert.ts"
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

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const database = yield* Database.Service
    const sessions = yield* Session.Service
    const runs = yield* SessionRunState.Service
    const statuses = yield* SessionStatus.Service
    const steps = yield* NextStep.Service
    const userMessages = yield* UserMessages.Service
    const { resolvePromptParts } = yield* PromptParts.Service
    const reverts = yield* SessionRevert.Service
    const compactions = yield* SessionCompaction.Service
    const userShell = yield* UserShell.Service
    const commands = yield* NamedCommands.Service
    const scope: Scope.Scope = yield* Effect.scope

    const lastAssistant = Effect.fnUntraced(function* (sessionID: SessionID) {
      const found =
        (yield* sessions.findMessage(sessionID, ({ info }) => info.role !== "user")) ??
        (yield* sessions.findMessage(sessionID, () => true))
      return found ?? (yield* Effect.die(new Error("Impossible")))
    }, Effect.orDie)

    const run = Effect.fn("SessionPrompt.run")(function* ({ sessionID, toolChoice }: LoopInput) {
      const session = yield* Effect.orDie(sessions.get(sessionID))
      const history = MessageV2.filterCompactedEffect(sessionID)
      yield* closeLeftovers(sessions, yield* Effect.provideService(history, Database.Service, database))
      const current: NextStep.Run = { session, toolChoice, promptOps: operations, step: 0 }
      for (let goesOn = true; goesOn;) {
        yield* statuses.set(sessionID, { type: "busy" })
        yield* Effect.logInfo("loop", { "session.id": sessionID, step: current.step })
        const work = yield* inTurn(sessionID)(steps.decide(current))
        goesOn = yield* work()
      }
      yield* compactions.prune({ sessionID }).pipe(Effect.ignoreCause, Effect.forkIn(scope))
      return yield* lastAssistant(sessionID)
    })

    /** A prompt can come when a run has just made sure that nothing is left to answer. It gets a run of its own. */
    const loop: Interface["loop"] = Effect.fn("SessionPrompt.loop")(function* (input) {
      const { sessionID } = input
      const asked = yield* Effect.orDie(sessions.findMessage(sessionID, ({ info }) => info.role === "user"))
      for (;;) {
        let isOver = false
        const over = (work: Effect.Effect<WithParts>) =>
          Effect.suspend(() => {
            isOver = true
            return work
          })
        const result = yield* runs.ensureRunning(sessionID, over(lastAssistant(sessionID)), over(run(input)))
        if (isOver || !asked || MessageV2.isChronologicallyAfter(result.info, asked.info)) return result
      }
    })

    const prompt: Interface["prompt"] = Effect.fn("SessionPrompt.prompt")(function* (input) {
      const { sessionID, noReply, toolChoice } = input
      yield* reverts.cleanup(yield* Effect.orDie(sessions.get(sessionID)))
      const message = yield* userMessages.create(input)
      yield* sessions.touch(sessionID)
      return noReply ? message : yield* loop(LoopInput.make({ sessionID, toolChoice }))
    })

    const cancel: Interface["cancel"] = Effect.fn("SessionPrompt.cancel")(function* (sessionID) {
      yield* Effect.logInfo("cancel", { "session.id": sessionID })
      yield* runs.cancel(sessionID)
    })

    const operations: PromptOperations = { cancel, prompt, resolvePromptParts }

    return Service.of({
      prompt,
      loop,
      cancel,
      shell: Effect.fn("SessionPrompt.shell")(function* (input) {
        const { sessionID } = input
        const ready = yield* Latch.make()
        return yield* runs.startShell(sessionID, lastAssistant(sessionID), userShell.run(input, ready), ready)
      }),
      command: Effect.fn("SessionPrompt.command")((input) => commands.run(input, prompt)),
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
    SessionRunState.node,
    SessionStatus.node,
    NextStep.node,
    UserMessages.node,
    PromptParts.node,
    SessionRevert.node,
    SessionCompaction.node,
    UserShell.node,
    NamedCommands.node,
  ],
})

export const use = serviceUse(Service)
