/** A command that the user runs in a session, outside any turn. It stands there as if the agent had run it. */
import { Cause, Context, Effect, Exit, Fiber, type Latch, Layer } from "effect"
import * as ChildProcess from "effect/process/ChildProcess"
import * as Config from "../config/Config.ts"
import { sharedEnvironment } from "../foundation/environment/sharedEnvironment.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as Identifier from "../foundation/identifier/Identifier.ts"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import { PartID } from "../foundation/identifier/PartID.ts"
import * as ContextBridge from "../foundation/instance/ContextBridge.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as ChildProcessSpawner from "../foundation/process/ChildProcessSpawner.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { LLMEvent } from "../llm/LLMEvent.ts"
import * as Plugin from "../plugin/Plugin.ts"
import * as Shell from "../project/shell/Shell.ts"
import type { Assistant, User, WithParts } from "../session/record/Message.ts"
import type { TextPart } from "../session/record/Part.ts"
import { messageTime } from "../session/messageTime.ts"
import * as Session from "../session/Session.ts"
import * as CommandMark from "../tool/shell/CommandMark.ts"
import * as CommandOutput from "../tool/shell/CommandOutput.ts"
import { endTree } from "../tool/shell/endTree.ts"
import { follow, inOneStream, untilQuiet } from "../tool/shell/runCommand.ts"
import { ToolID } from "../tool/shell/ShellID.ts"
import type { Progress } from "../tool/ToolContext.ts"
import * as Truncate from "../tool/Truncate.ts"
import { emptyAnswer } from "./emptyAnswer.ts"
import { inTurn } from "./inTurn.ts"
import * as ToolCalls from "./processor/ToolCalls.ts"
import * as PromptChoices from "./PromptChoices.ts"
import type { ModelRef, ShellInput } from "./PromptInput.ts"
import * as SessionRevert from "./SessionRevert.ts"
import { paced } from "./tools/paced.ts"

export interface Interface {
  /** Opens `ready` when its messages are stored: from then on it can be stopped without harm. */
  readonly run: (input: ShellInput, ready: Latch.Latch) => Effect.Effect<WithParts>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/UserShell") {}

/** The messages of a command while it runs. */
interface Run {
  readonly answer: Assistant
  readonly calls: ToolCalls.ToolCalls
  readonly callID: string
  readonly command: string
  readonly output: CommandOutput.CommandOutput
}

const abortNote = ["", "", "<metadata>", "User aborted the command", "</metadata>"].join("\n")

const wasAborted = (exit: Exit.Exit<unknown, unknown>) =>
  Exit.isFailure(exit) && Cause.hasInterrupts(exit.cause) && !Cause.hasDies(exit.cause)

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const choices = yield* PromptChoices.Service
    const config = yield* Config.Service
    const files = yield* FSUtil.Service
    const plugins = yield* Plugin.Service
    const reverts = yield* SessionRevert.Service
    const sessions = yield* Session.Service
    const spawner = yield* ChildProcessSpawner.Service
    const truncate = yield* Truncate.Service

    const store = Effect.fnUntraced(function* (input: ShellInput, model: ModelRef) {
      const { sessionID, agent, command } = input
      const question = yield* sessions.updateMessage<User>({
        id: input.messageID ?? MessageID.ascending(),
        sessionID,
        role: "user",
        time: { created: yield* messageTime(sessions, sessionID) },
        agent,
        model,
      })
      yield* sessions.updatePart<TextPart>({
        id: PartID.ascending(),
        sessionID,
        messageID: question.id,
        type: "text",
        text: "The following tool was executed by the user",
        synthetic: true,
      })
      const answer = yield* sessions.updateMessage(yield* emptyAnswer(sessions, question, agent, model))
      const calls = ToolCalls.make(sessions, answer)
      const callID = Identifier.ascending("tool")
      yield* calls.start(LLMEvent.toolCall({ id: callID, name: ToolID, input: { command } }))
      return { answer, calls, callID }
    })

    const begin = Effect.fnUntraced(function* (input: ShellInput): Effect.fn.Return<Run, unknown> {
      const { sessionID, command } = input
      const session = yield* sessions.get(sessionID)
      const agent = yield* choices.agent(sessionID, input.agent)
      yield* reverts.cleanup(session)
      const chosen = input.model ?? agent.model ?? (yield* choices.currentModel(sessionID))
      const model = { providerID: chosen.providerID, modelID: chosen.modelID }
      const output = CommandOutput.make(yield* truncate.limits(), truncate, files)
      return { ...(yield* inTurn(sessionID)(store(input, model))), command, output }
    })

    const commandFor = Effect.fnUntraced(function* (
      { command, callID, answer: { sessionID } }: Run,
      mark: CommandMark.CommandMark,
    ) {
      const cwd = yield* InstanceState.directory
      const shell = Shell.preferred((yield* config.get()).shell)
      const { env } = yield* plugins.trigger("shell.env", { cwd, sessionID, callID }, { env: {} })
      return ChildProcess.make(...inOneStream(shell, Shell.args(shell, command, cwd)), {
        cwd,
        env: { ...sharedEnvironment(), ...env, TERM: "dumb", ...mark },
        stdin: "ignore",
        forceKillAfter: "3 seconds",
      })
    })

    const execute = Effect.fnUntraced(
      function* (run: Run) {
        const { calls, callID, output } = run
        const bridge = yield* ContextBridge.make()
        const show = (progress: Progress) =>
          calls.update(callID, (part) =>
            part.state.status === "running" ? { ...part, state: { ...part.state, ...progress } } : part,
          )
        const mark = CommandMark.make()
        const handle = yield* spawner.spawn(yield* commandFor(run, mark))
        const reader = yield* follow(handle, output, { metadata: paced(show, bridge.fork).report })
        const status = yield* Effect.onInterrupt(ChildProcessSpawner.exitStatusOf(handle), () => endTree(handle, mark))
        yield* Effect.raceFirst(Fiber.join(reader), untilQuiet(output))
        if (status._tag === "Signaled") return yield* Effect.die(new Error(`The command was ended by ${status.signal}`))
      },
      Effect.scoped,
      Effect.orDie,
    )

    const finish = Effect.fnUntraced(function* ({ answer, calls, callID, output }: Run, isAborted: boolean) {
      const { text, outputPath } = yield* output.end
      const whole = [...CommandOutput.remainder(outputPath), text].join("\n\n") + (isAborted ? abortNote : "")
      yield* calls.complete(callID, { title: "", output: whole, metadata: { output: whole } })
      yield* sessions.updateMessage({ ...answer, time: { ...answer.time, completed: Date.now() } })
    })

    return Service.of({
      run: Effect.fn("SessionPrompt.shellImpl")((input, ready) =>
        Effect.uninterruptibleMask((restore) =>
          Effect.gen(function* () {
            const run = yield* begin(input).pipe(Effect.orDie, Effect.ensuring(ready.open))
            const exit = yield* Effect.exit(restore(execute(run)))
            yield* finish(run, wasAborted(exit))
            if (Exit.isFailure(exit) && !wasAborted(exit)) return yield* Effect.failCause(exit.cause)
            return (yield* Effect.orDie(
              sessions.findMessage(input.sessionID, ({ info }) => info.id === run.answer.id),
            ))!
          }),
        ),
      ),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    PromptChoices.node,
    Config.node,
    FSUtil.node,
    Plugin.node,
    SessionRevert.node,
    Session.node,
    ChildProcessSpawner.node,
    Truncate.node,
  ],
})
