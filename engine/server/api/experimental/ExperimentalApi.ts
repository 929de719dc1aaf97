import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest, InternalServerError } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import { SessionID } from "../../../foundation/identifier/SessionID.ts"
import * as MCP from "../../../mcp/MCP.ts"
import { GlobalInfo } from "../../../session/sessionInputs.ts"
import { optionalOmitted } from "../../../foundation/event/optionalOmitted.ts"
import { NonNegativeInt } from "../../../foundation/wholeNumbers.ts"
import * as Worktree from "../../../project/worktree/WorktreeInfo.ts"
import { WorktreeError } from "../../answer/apiErrors.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, instanceQuery, named, QueryBoolean, QueryCount, QueryNumber } from "../endpoint.ts"

const { Boolean, String, optional } = Schema

const root = "/experimental"
const query = WorkspaceRoutingQueryFields

const ExperimentalCapabilities = Schema.Struct({ backgroundSubagents: Boolean }).annotate({
  identifier: "ExperimentalCapabilities",
})

const ToolListItem = Schema.Struct({ id: String, description: String, parameters: Schema.Unknown }).annotate({
  identifier: "ToolListItem",
})

const ConsoleState = Schema.Struct({
  consoleManagedProviders: Schema.Array(String),
  activeOrgName: optionalOmitted(String),
  /** Of all accounts that somebody is signed in to. */
  switchableOrgCount: NonNegativeInt,
}).annotate({ identifier: "ConsoleState" })

const ConsoleOrg = Schema.Struct({
  accountID: String,
  accountEmail: String,
  accountUrl: String,
  orgID: String,
  orgName: String,
  active: Schema.Boolean,
})

export class ExperimentalGroup extends HttpApiGroup.make("experimental")
  .add(
    HttpApiEndpoint.get("capabilities", `${root}/capabilities`, {
      query,
      success: ExperimentalCapabilities,
    }).annotateMerge(
      named("experimental.capabilities.get", "Get capabilities", "Get which experimental features are on."),
    ),
    HttpApiEndpoint.get("console", `${root}/console`, {
      query,
      success: ConsoleState,
      error: InternalServerError,
    }).annotateMerge(
      named("experimental.console.get", "Get hosted account", "Get what the active organisation brings."),
    ),
    HttpApiEndpoint.get("consoleOrgs", `${root}/console/orgs`, {
      query,
      success: Schema.Struct({ orgs: Schema.Array(ConsoleOrg) }),
      error: InternalServerError,
    }).annotateMerge(
      named("experimental.console.listOrgs", "List organisations", "Get the organisations of all signed-in accounts."),
    ),
    HttpApiEndpoint.post("consoleSwitch", `${root}/console/switch`, {
      query,
      payload: Schema.Struct({ accountID: String, orgID: String }),
      success: Schema.Boolean,
      error: BadRequest,
    }).annotateMerge(
      named("experimental.console.switchOrg", "Switch organisation", "Make another organisation the active one."),
    ),
    HttpApiEndpoint.get("tool", `${root}/tool`, {
      query: instanceQuery({ provider: String, model: String }),
      success: Schema.Array(ToolListItem).annotate({ identifier: "ToolList" }),
      error: BadRequest,
    }).annotateMerge(named("tool.list", "List tools", "Get the tools that a model is offered, with their arguments.")),
    HttpApiEndpoint.get("toolIDs", `${root}/tool/ids`, {
      query,
      success: Schema.Array(String).annotate({ identifier: "ToolIDs" }),
      error: BadRequest,
    }).annotateMerge(named("tool.ids", "List tool IDs", "Get the identifiers of all tools, those of plugins too.")),
    HttpApiEndpoint.get("worktree", `${root}/worktree`, {
      query,
      success: described(Schema.Array(String), "List of worktree directories"),
      error: WorktreeError,
    }).annotateMerge(
      named("worktree.list", "List worktrees", "Get the directories of the project's further working trees."),
    ),
    HttpApiEndpoint.post("worktreeCreate", `${root}/worktree`, {
      query,
      payload: [HttpApiSchema.NoContent, Worktree.CreateInput],
      success: described(Worktree.Info, "Worktree created"),
      error: [BadRequest, WorktreeError],
    }).annotateMerge(
      named("worktree.create", "Create worktree", "Create a further working tree of the project, and prepare it."),
    ),
    HttpApiEndpoint.delete("worktreeRemove", `${root}/worktree`, {
      query,
      payload: Worktree.RemoveInput,
      success: described(Boolean, "Worktree removed"),
      error: WorktreeError,
    }).annotateMerge(named("worktree.remove", "Remove worktree", "Remove a working tree that the engine has made.")),
    HttpApiEndpoint.post("worktreeReset", `${root}/worktree/reset`, {
      query,
      payload: Worktree.ResetInput,
      success: described(Boolean, "Worktree reset"),
      error: WorktreeError,
    }).annotateMerge(
      named("worktree.reset", "Reset worktree", "Bring a working tree back to the project's default branch."),
    ),
    HttpApiEndpoint.get("session", `${root}/session`, {
      query: instanceQuery({
        roots: optional(QueryBoolean),
        start: optional(QueryNumber),
        cursor: optional(QueryNumber),
        search: optional(String),
        limit: optional(QueryCount),
        archived: optional(QueryBoolean),
      }),
      success: described(Schema.Array(GlobalInfo), "List of sessions"),
    }).annotateMerge(
      named("experimental.session.list", "List sessions", "Get the sessions of all projects, latest activity first."),
    ),
    HttpApiEndpoint.post("sessionBackground", `${root}/session/:sessionID/background`, {
      params: { sessionID: SessionID },
      query,
      success: described(Boolean, "Whether a subagent moved to the background"),
      error: BadRequest,
    }).annotateMerge(
      named(
        "experimental.session.background",
        "Background subagents",
        "Let a session go on without waiting for its subagents.",
      ),
    ),
    HttpApiEndpoint.get("resource", `${root}/resource`, {
      query,
      success: described(Schema.Record(String, MCP.McpResource), "MCP resources"),
    }).annotateMerge(
      named("experimental.resource.list", "Get MCP resources", "Get the resources of all connected MCP servers."),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(
    OpenApi.annotations({ title: "experimental", description: "Experimental HttpApi read-only routes." }),
  ) {}
