import { relative } from "node:path"
import { Effect, Schema } from "effect"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import { PartID } from "../foundation/identifier/PartID.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { waitForAbort } from "../foundation/process/waitForAbort.ts"
import { text } from "../prompt/text.ts"
import * as Provider from "../provider/Provider.ts"
import * as Question from "../session/Question.ts"
import type { User } from "../session/record/Message.ts"
import { messageTime } from "../session/messageTime.ts"
import * as Session from "../session/Session.ts"
import * as Tool from "./Tool.ts"
import { callOf } from "./ToolContext.ts"

const switchToBuild = (plan: string): Question.Info => ({
  question: `Plan at ${plan} is complete. Would you like to switch to the build agent and start implementing?`,
  header: "Build Agent",
  custom: false,
  options: [
    { label: "Yes", description: "Switch to build agent and start implementing the plan" },
    { label: "No", description: "Stay with plan agent to continue refining the plan" },
  ],
})

/** Ends plan mode. The next step runs under the agent that the newest message of the user names. */
export const PlanExitTool = Tool.define(
  "plan_exit",
  Effect.gen(function* () {
    const user = yield* Question.Service
    const sessions = yield* Session.Service
    const providers = yield* Provider.Service

    const modelOf = Effect.fnUntraced(function* (sessionID: User["sessionID"]) {
      const latest = yield* sessions.findMessage(sessionID, ({ info }) => info.role === "user")
      return latest?.info.role === "user" ? latest.info.model : yield* providers.defaultModel()
    })

    return Tool.info({
      description: text("tools/plan_exit"),
      parameters: Schema.Struct({}),
      execute: Effect.fnUntraced(function* (_, context) {
        const { sessionID } = context
        const instance = yield* InstanceState.context
        const plan = relative(instance.worktree, Session.plan(yield* sessions.get(sessionID), instance))
        const asking = user.ask({ sessionID, questions: [switchToBuild(plan)], ...callOf(context) })
        const [answer] = yield* Effect.raceFirst(asking, waitForAbort(context.abort))
        // Whatever else comes back, nobody has approved the plan.
        if (answer?.[0] !== "Yes") return yield* new Question.RejectedError()

        const message = yield* sessions.updateMessage<User>({
          id: MessageID.ascending(),
          sessionID,
          role: "user",
          time: { created: yield* messageTime(sessions, sessionID) },
          agent: "build",
          model: yield* modelOf(sessionID),
        })
        yield* sessions.updatePart({
          id: PartID.ascending(),
          messageID: message.id,
          sessionID,
          type: "text",
          text: `The plan at ${plan} has been approved, you can now edit files. Execute the plan`,
          synthetic: true,
        })
        return {
          title: "Switching to build agent",
          output: "User approved switching to build agent. Wait for further instructions.",
          metadata: {},
        }
      }),
    })
  }),
)
