/** Finds a short name for a copy of a project that is made for some task. */
import { Context, Effect, Layer } from "effect"
import type * as Agent from "../agent/Agent.ts"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import type { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import * as Slug from "../foundation/identifier/Slug.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as Provider from "../provider/Provider.ts"
import * as LLM from "./call/LLM.ts"
import { withoutThoughts } from "./title.ts"

export interface Interface {
  /** Two random words when there is no task, no model, or no answer. */
  readonly generate: (projectID: ProjectID, task?: string) => Effect.Effect<string>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/ProjectCopyName") {}

/** Works for nobody but this module, so it is no agent that people see. */
const COPY_NAME_AGENT: Agent.Info = {
  name: "project-copy-name",
  mode: "primary",
  permission: [],
  options: {},
  native: true,
  prompt: "",
}

const LONGEST = 3

/** A model may answer with a sentence. */
const nameIn = (answer: string) => Slug.from(withoutThoughts(answer).trim().split(/\s+/).slice(0, LONGEST).join(" "))

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const llm = yield* LLM.Service
    const providers = yield* Provider.Service

    const chooseModel = Effect.gen(function* () {
      const { providerID, modelID } = yield* providers.defaultModel()
      return (yield* providers.getSmallModel(providerID)) ?? (yield* providers.getModel(providerID, modelID))
    })

    const askFor = Effect.fnUntraced(function* (task: string) {
      const model = yield* chooseModel
      const sessionID = SessionID.descending()
      const answer = llm.stream({
        agent: COPY_NAME_AGENT,
        user: {
          id: MessageID.ascending(),
          sessionID,
          role: "user",
          time: { created: Date.now() },
          agent: COPY_NAME_AGENT.name,
          model: { providerID: model.providerID, modelID: model.id },
        },
        system: [],
        small: true,
        tools: {},
        model,
        sessionID,
        retries: 2,
        messages: [{ role: "user", content: `Generate a short 2-3 word name that describes this task:\n${task}` }],
      })
      return nameIn(yield* LLM.textOf(answer))
    })

    return Service.of({
      generate: Effect.fn("ProjectCopyName.generate")(function* (projectID, task = "") {
        if (task.trim() === "") return Slug.create()
        const name = yield* Effect.catchCause(askFor(task.trim()), (cause) =>
          Effect.as(Effect.logWarning("project copy name generation failed", { projectID }, cause), ""),
        )
        return name || Slug.create()
      }),
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [LLM.node, Provider.node] })
