/** Names a session after what the user first wants in it. */
import type { ModelMessage } from "ai"
import { Context, Effect, Layer } from "effect"
import * as Agent from "../agent/Agent.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as Provider from "../provider/Provider.ts"
import * as MessageV2 from "../session/MessageV2.ts"
import type { WithParts } from "../session/record/Message.ts"
import type { SessionInfo } from "../session/record/SessionInfo.ts"
import * as Session from "../session/Session.ts"
import * as LLM from "./call/LLM.ts"
import { type Opening, openingOf, titleIn } from "./title.ts"

export interface Interface {
  /** Does nothing if the session has a name. The model is that of the turn. */
  readonly ensure: (input: {
    readonly session: SessionInfo
    readonly model: Provider.ModelReference
    readonly history: ReadonlyArray<WithParts>
  }) => Effect.Effect<void, unknown>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SessionTitle") {}

const userMessage = (content: string): ModelMessage => ({ role: "user", content })

const conversationOf = ({ parts, messages }: Opening, model: Provider.Model) => {
  const tasks = parts.filter((part) => part.type === "subtask")
  return tasks.length === parts.length
    ? Effect.succeed([userMessage(tasks.map(({ prompt }) => prompt).join("\n"))])
    : MessageV2.toModelMessagesEffect(messages, model)
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const agents = yield* Agent.Service
    const llm = yield* LLM.Service
    const providers = yield* Provider.Service
    const sessions = yield* Session.Service

    const modelFor = Effect.fnUntraced(function* (agent: Agent.Info, { providerID, modelID }: Provider.ModelReference) {
      if (agent.model) return yield* providers.getModel(agent.model.providerID, agent.model.modelID)
      return (yield* providers.getSmallModel(providerID)) ?? (yield* providers.getModel(providerID, modelID))
    })

    return Service.of({
      ensure: Effect.fn("SessionPrompt.ensureTitle")(function* ({ session, model: current, history }) {
        const { id: sessionID, parentID, title } = session
        if (parentID || !Session.isDefaultTitle(title)) return
        const opening = openingOf(history)
        const agent = yield* agents.get("title")
        if (!opening || !agent) return
        const model = yield* modelFor(agent, current)
        const request = userMessage("Generate a title for this conversation:\n")
        const answer = llm.stream({
          agent,
          user: opening.user,
          system: [],
          small: true,
          tools: {},
          model,
          sessionID,
          retries: 2,
          messages: [request, ...(yield* conversationOf(opening, model))],
        })
        const found = titleIn(yield* LLM.textOf(answer))
        // Meanwhile the user may have found a better one.
        if (!found || (yield* sessions.get(sessionID)).title !== title) return
        yield* Effect.tapCause(sessions.setTitle({ sessionID, title: found }), (cause) =>
          Effect.logError("failed to generate title", cause),
        )
      }),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Agent.node, LLM.node, Provider.node, Session.node],
})
