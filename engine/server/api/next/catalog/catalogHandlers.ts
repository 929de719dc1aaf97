import { Effect, Layer } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as AgentV2 from "../../../../agent/next/AgentV2.ts"
import * as CommandV2 from "../../../../agent/next/CommandV2.ts"
import * as Reference from "../../../../agent/next/Reference.ts"
import * as SkillV2 from "../../../../file/skill/SkillV2.ts"
import * as Location from "../../../../foundation/event/Location.ts"
import * as CatalogV2 from "../../../../provider/next/CatalogV2.ts"
import type * as ProviderV2 from "../../../../provider/ProviderV2.ts"
import { ProviderNotFoundError } from "../../../answer/apiErrors.ts"
import { answerFilled, here, placeHere } from "../../../instance/RequestPlace.ts"
import { ServerApi } from "../ServerApi.ts"

const locationHandlers = HttpApiBuilder.group(ServerApi, "server.location", (handlers) =>
  handlers.handle(
    "location.get",
    Effect.fn("LocationHttpApi.get")(() => here(Location.node, placeHere)),
  ),
)

const agentHandlers = HttpApiBuilder.group(ServerApi, "server.agent", (handlers) =>
  handlers.handle(
    "agent.list",
    Effect.fn("AgentsHttpApi.list")(() => answerFilled(AgentV2.node, AgentV2.use.all())),
  ),
)

const modelHandlers = HttpApiBuilder.group(ServerApi, "server.model", (handlers) =>
  handlers.handle(
    "model.list",
    Effect.fn("ModelsHttpApi.list")(() =>
      answerFilled(
        CatalogV2.node,
        CatalogV2.Service.use(({ model }) => model.available()),
      ),
    ),
  ),
)

const findProvider = Effect.fnUntraced(function* (providerID: ProviderV2.ID) {
  const { provider } = yield* CatalogV2.Service
  const message = `Provider not found: ${providerID}`
  return (yield* provider.get(providerID)) ?? (yield* new ProviderNotFoundError({ providerID, message }))
})

const providerHandlers = HttpApiBuilder.group(ServerApi, "server.provider", (handlers) =>
  handlers.handleAll({
    "provider.list": Effect.fn("ProvidersHttpApi.list")(() =>
      answerFilled(
        CatalogV2.node,
        CatalogV2.Service.use(({ provider }) => provider.available()),
      ),
    ),
    "provider.get": Effect.fn("ProvidersHttpApi.get")(({ params: { providerID } }) =>
      answerFilled(CatalogV2.node, findProvider(providerID)),
    ),
  }),
)

const commandHandlers = HttpApiBuilder.group(ServerApi, "server.command", (handlers) =>
  handlers.handle(
    "command.list",
    Effect.fn("CommandsHttpApi.list")(() => answerFilled(CommandV2.node, CommandV2.use.list())),
  ),
)

const skillHandlers = HttpApiBuilder.group(ServerApi, "server.skill", (handlers) =>
  handlers.handle(
    "skill.list",
    Effect.fn("SkillsHttpApi.list")(() => answerFilled(SkillV2.node, SkillV2.use.list())),
  ),
)

const referenceHandlers = HttpApiBuilder.group(ServerApi, "server.reference", (handlers) =>
  handlers.handle(
    "reference.list",
    Effect.fn("ReferencesHttpApi.list")(() => answerFilled(Reference.node, Reference.use.list())),
  ),
)

export const catalogHandlers = Layer.mergeAll(
  agentHandlers,
  commandHandlers,
  locationHandlers,
  modelHandlers,
  providerHandlers,
  referenceHandlers,
  skillHandlers,
)
