/** Reads a conversation and says what the loop does next: answer, do what was asked for besides, make room, or end. */
import { Context, Effect, Layer } from "effect"
import * as Database from "../foundation/database/Database.ts"
import type { MessageID } from "../foundation/identifier/MessageID.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import type { Model } from "../provider/ProviderV1.ts"
import * as MessageV2 from "../session/MessageV2.ts"
import type { WithParts } from "../session/record/Message.ts"
import type { SessionInfo } from "../session/record/SessionInfo.ts"
import * as Session from "../session/Session.ts"
import * as SessionRunState from "../session/SessionRunState.ts"
import type { PromptOperations } from "../tool/PromptOperations.ts"
import { assess, leftovers, type Situation } from "./assess.ts"
import { isBackAtLimit, prospects } from "./compaction/prospects.ts"
import * as SessionCompaction from "./compaction/SessionCompaction.ts"
import { emptyAnswer } from "./emptyAnswer.ts"
import * as ModelStep from "./ModelStep.ts"
import * as PromptChoices from "./PromptChoices.ts"
import * as SessionReminders from "./SessionReminders.ts"
import * as SessionTitle from "./SessionTitle.ts"
import * as Subtasks from "./Subtasks.ts"
import { withinTurn, withTurnRules } from "./turnRules.ts"

/** One run of the loop. */
export interface Run {
  readonly session: SessionInfo
  readonly toolChoice?: "required" | undefined
  readonly promptOps: PromptOperations
  /** How many steps it has made. */
  step: number
  /** The messages that it has answered so far. */
  readonly answered: Set<MessageID>
  /** How many summaries in a row didn't make the room that was missing. */
  vainSummaries: number
}

/** Tells whether the loop goes on afterwards. */
export type Work = () => Effect.Effect<boolean>

export interface Interface {
  /** To be called in turn. The work is done outside. */
  readonly decide: (run: Run) => Effect.Effect<Work>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/NextStep") {}

const end = Effect.fnUntraced(function* ({ info, parts }: WithParts) {
  for (const { tool, callID } of leftovers(parts)) {
    const facts = { "session.id": info.sessionID, messageID: info.id, tool, callID }
    yield* Effect.logWarning("loop exit with orphaned interrupted tool", facts)
  }
  yield* Effect.logInfo("exiting loop", { "session.id": info.sessionID })
  return false
})

/** What both kinds of further work begin with. */
interface Step extends Situation {
  readonly run: Run
  readonly model: Model
  readonly history: ReadonlyArray<WithParts>
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const database = yield* Database.Service
    const sessions = yield* Session.Service
    const choices = yield* PromptChoices.Service
    const titles = yield* SessionTitle.Service
    const subtasks = yield* Subtasks.Service
    const compactions = yield* SessionCompaction.Service
    const reminders = yield* SessionReminders.Service
    const modelStep = yield* ModelStep.Service
    const runs = yield* SessionRunState.Service

    const doTask = ({ run, user, model, history }: Step, task: NonNullable<Situation["task"]>) => {
      const { session, promptOps } = run
      if (task.type === "subtask") {
        const input = { task, model, lastUser: user, session, history, promptOps: withinTurn(promptOps, user) }
        return Effect.as(subtasks.run(input), true)
      }
      const { messageID: parentID, auto, overflow } = task
      run.vainSummaries = isBackAtLimit(history) ? run.vainSummaries + 1 : 0
      const input = { messages: history, parentID, sessionID: session.id, auto, overflow }
      return Effect.map(compactions.process(input), (outcome) => outcome !== "stop")
    }

    /** The answers that left no room in the model's context. */
    const fullAnswers = ({ history, model }: Step) =>
      Effect.filter(
        history.flatMap(({ info }) => (info.role === "assistant" && info.finish ? [info] : [])),
        ({ tokens }) => compactions.isOverflow({ tokens, model }),
      )

    const answer = Effect.fnUntraced(function* (step: Step, compaction: ModelStep.Input["compaction"]) {
      const { run, user, model, history } = step
      const { session, toolChoice, promptOps } = run
      const agent = yield* choices.agent(session.id, user.agent)
      const { variant } = user.model
      run.answered.add(user.id)
      const input: ModelStep.Input = {
        session: withTurnRules(session, user),
        user,
        agent,
        model,
        history: yield* reminders.apply({ messages: history, agent, session }),
        answer: yield* sessions.updateMessage(
          yield* emptyAnswer(sessions, user, agent.name, { providerID: model.providerID, modelID: model.id, variant }),
        ),
        step: run.step,
        toolChoice,
        compaction,
        promptOps: withinTurn(promptOps, user),
      }
      return () => Effect.map(modelStep.run(input), (outcome) => outcome !== "break")
    })

    const decide = Effect.fnUntraced(function* (run: Run): Effect.fn.Return<Work> {
      const { session } = run
      const read = MessageV2.filterCompactedEffect(session.id)
      const history = yield* Effect.provideService(read, Database.Service, database)
      const situation = assess(history)
      if (!situation) {
        return yield* Effect.die(new Error("No user message found in stream. This should never happen."))
      }
      const { user, task, finished } = situation
      if (situation.answer) return () => end(situation.answer!)

      run.step++
      if (run.step === 1) {
        const title = titles.ensure({ session, model: user.model, history })
        yield* runs.beside(session.id, Effect.ignoreCause(title))
      }
      const step = { ...situation, run, history, model: yield* choices.model(session.id, user.model) }
      if (task) return () => doTask(step, task)

      const full = yield* fullAnswers(step)
      const hopes = prospects(history, (one) => full.includes(one))
      const isLastTry = run.vainSummaries > 0 && isBackAtLimit(history)
      const compaction = { ...hopes, whenRefused: hopes.whenRefused && !isLastTry }
      if (!finished || finished.summary || !full.includes(finished) || !compaction.whenFull)
        return yield* answer(step, compaction)
      const request = { sessionID: session.id, agent: user.agent, model: user.model, auto: true }
      return () => Effect.as(compactions.create(request), true)
    })

    return Service.of({ decide })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Database.node,
    Session.node,
    PromptChoices.node,
    SessionTitle.node,
    Subtasks.node,
    SessionCompaction.node,
    SessionReminders.node,
    ModelStep.node,
    SessionRunState.node,
  ],
})
