/** Tells an agent, as part of what the user said, that it may only plan, or that it may act again. */
import { dirname } from "node:path"
import { Context, Effect, Layer } from "effect"
import type * as Agent from "../agent/Agent.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import { PartID } from "../foundation/identifier/PartID.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as Prompt from "../prompt/prompts.ts"
import type { WithParts } from "../session/record/Message.ts"
import type { TextPart } from "../session/record/Part.ts"
import type { SessionInfo } from "../session/record/SessionInfo.ts"
import * as Session from "../session/Session.ts"

export interface Input {
  readonly messages: ReadonlyArray<WithParts>
  readonly agent: Agent.Info
  readonly session: SessionInfo
}

export interface Interface {
  /** The conversation with the reminders that belong to this step. */
  readonly apply: (input: Input) => Effect.Effect<ReadonlyArray<WithParts>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SessionReminders") {}

const PLAN = "plan"

const reminderIn = ({ info: { id: messageID, sessionID } }: WithParts, text: string): TextPart => ({
  id: PartID.ascending(),
  messageID,
  sessionID,
  type: "text",
  text,
  synthetic: true,
})

/** At every step, as long as the conversation tells of the plan agent. */
const standing = ({ messages, agent }: Input): ReadonlyArray<string> => {
  if (agent.name === PLAN) return [Prompt.plan_default]
  const hasPlanned = messages.some(({ info }) => info.role === "assistant" && info.agent === PLAN)
  return hasPlanned && agent.name === "build" ? [Prompt.build_switch_default] : []
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const files = yield* FSUtil.Service
    const sessions = yield* Session.Service
    const { experimentalPlanMode: hasPlanMode } = yield* RuntimeFlags.Service

    /** Once, at the first step after the agent has changed. */
    const atChange = Effect.fnUntraced(function* ({ messages, agent, session }: Input) {
      const last = messages.findLast(({ info }) => info.role === "assistant")?.info
      const hadPlanned = last?.role === "assistant" && last.agent === PLAN
      const plans = agent.name === PLAN
      if (plans === hadPlanned) return undefined
      const path = Session.plan(session, yield* InstanceState.context)
      const exists = yield* files.existsSafe(path)
      if (!plans) {
        const advice = `\n\nA plan file exists at ${path}. You should execute on the plan defined within it`
        return Prompt.build_switch_default + (exists ? advice : "")
      }
      if (!exists) yield* Effect.orDie(files.ensureDir(dirname(path)))
      const info = exists
        ? `A plan file already exists at ${path}. You can read it and make incremental edits using the edit tool.`
        : `No plan file exists yet. You should create your plan at ${path} using the write tool.`
      return Prompt.plan_mode_default.replace("${planInfo}", () => info)
    })

    const remindersFor = Effect.fnUntraced(function* (input: Input, user: WithParts) {
      if (!hasPlanMode) return standing(input).map((text) => reminderIn(user, text))
      const text = yield* atChange(input)
      return text === undefined ? [] : [yield* sessions.updatePart(reminderIn(user, text))]
    })

    return Service.of({
      apply: Effect.fn("SessionReminders.apply")(function* (input) {
        const { messages } = input
        const user = messages.findLast(({ info }) => info.role === "user")
        if (!user) return messages
        const reminders = yield* remindersFor(input, user)
        return messages.map((message) =>
          message === user ? { ...message, parts: [...message.parts, ...reminders] } : message,
        )
      }),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [FSUtil.node, RuntimeFlags.node, Session.node],
})
