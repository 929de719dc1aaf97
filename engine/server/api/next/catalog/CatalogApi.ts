/** What a location offers to its agents and users. */
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as AgentV2 from "../../../../agent/next/AgentV2.ts"
import * as CommandV2 from "../../../../agent/next/CommandV2.ts"
import * as Reference from "../../../../agent/next/Reference.ts"
import * as SkillV2 from "../../../../file/skill/SkillV2.ts"
import * as Location from "../../../../foundation/event/Location.ts"
import * as ModelV2 from "../../../../provider/ModelV2.ts"
import * as ProviderV2 from "../../../../provider/ProviderV2.ts"
import { ProviderNotFoundError, ServiceUnavailableError } from "../../../answer/apiErrors.ts"
import { located, LocationMiddleware, LocationQuery } from "../../../instance/RequestPlace.ts"
import { named } from "../../endpoint.ts"

const { Array } = Schema

const query = LocationQuery
const titled = (title: string, description: string) => OpenApi.annotations({ title, description })

export class LocationGroup extends HttpApiGroup.make("server.location")
  .add(
    HttpApiEndpoint.get("location.get", "/api/location", { query, success: Location.Info }).annotateMerge(
      named("v2.location.get", "Get location", "Resolve the requested location or the server default location."),
    ),
  )
  .middleware(LocationMiddleware) {}

export class AgentGroup extends HttpApiGroup.make("server.agent")
  .add(
    HttpApiEndpoint.get("agent.list", "/api/agent", { query, success: located(Array(AgentV2.Info)) }).annotateMerge(
      named("v2.agent.list", "List agents", "Retrieve currently registered agents."),
    ),
  )
  .middleware(LocationMiddleware) {}

export class ModelGroup extends HttpApiGroup.make("server.model")
  .add(
    HttpApiEndpoint.get("model.list", "/api/model", {
      query,
      success: located(Array(ModelV2.Info)),
      error: ServiceUnavailableError,
    }).annotateMerge(named("v2.model.list", "List models", "Retrieve available models ordered by release date.")),
  )
  .middleware(LocationMiddleware)
  .annotateMerge(titled("models", "Experimental model routes.")) {}

export class ProviderGroup extends HttpApiGroup.make("server.provider")
  .add(
    HttpApiEndpoint.get("provider.list", "/api/provider", {
      query,
      success: located(Array(ProviderV2.Info)),
      error: ServiceUnavailableError,
    }).annotateMerge(
      named(
        "v2.provider.list",
        "List providers",
        "Retrieve active AI providers so clients can show provider availability and configuration.",
      ),
    ),
    HttpApiEndpoint.get("provider.get", "/api/provider/:providerID", {
      params: { providerID: ProviderV2.ID },
      query,
      success: located(ProviderV2.Info),
      error: [ProviderNotFoundError, ServiceUnavailableError],
    }).annotateMerge(
      named(
        "v2.provider.get",
        "Get provider",
        "Retrieve a single AI provider so clients can inspect its availability and endpoint settings.",
      ),
    ),
  )
  .middleware(LocationMiddleware)
  .annotateMerge(titled("providers", "Experimental provider routes.")) {}

export class CommandGroup extends HttpApiGroup.make("server.command")
  .add(
    HttpApiEndpoint.get("command.list", "/api/command", {
      query,
      success: located(Array(CommandV2.Info)),
    }).annotateMerge(named("v2.command.list", "List commands", "Retrieve currently registered commands.")),
  )
  .middleware(LocationMiddleware)
  .annotateMerge(titled("commands", "Experimental command routes.")) {}

export class SkillGroup extends HttpApiGroup.make("server.skill")
  .add(
    HttpApiEndpoint.get("skill.list", "/api/skill", { query, success: located(Array(SkillV2.Info)) }).annotateMerge(
      named("v2.skill.list", "List skills", "Retrieve currently registered skills."),
    ),
  )
  .middleware(LocationMiddleware)
  .annotateMerge(titled("skills", "Experimental skill routes.")) {}

export class ReferenceGroup extends HttpApiGroup.make("server.reference")
  .add(
    HttpApiEndpoint.get("reference.list", "/api/reference", {
      query,
      success: located(Array(Reference.Info)),
    }).annotateMerge(
      named("v2.reference.list", "List references", "List references available in the requested location."),
    ),
  )
  .middleware(LocationMiddleware)
  .annotateMerge(titled("reference", "Location-scoped project references.")) {}
