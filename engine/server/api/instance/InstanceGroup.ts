/*
 * Declares the routes that tell a client about one directory: its paths, version control,
 * commands, agents, skills, language servers and formatters. Two of the routes also act, one
 * closing the instance and one applying a patch. Every route takes the fields that say which
 * directory is meant, and the group's middleware supplies the instance context that the handlers
 * rely on. Most answer schemas come from the modules that produce the values, so a change of such
 * a type there also changes this API.
 */
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import * as Agent from "../../../agent/Agent.ts"
import * as Skill from "../../../file/skill/Skill.ts"
import * as Vcs from "../../../git/Vcs.ts"
import * as Command from "../../../loop/command/Command.ts"
import * as Format from "../../../lsp/Format.ts"
import * as LSP from "../../../lsp/LSP.ts"
import { VcsApplyError } from "../../answer/apiErrors.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, instanceQuery, named, QueryCount } from "../endpoint.ts"

/**
 * These two hide the globals in this module: `String` and `Boolean` are schemas here, so calling
 * `String(value)` would not convert anything.
 */
const { Boolean, String } = Schema

/**
 * Shared by all routes without parameters of their own. A route that needs more, like the diff
 * with its mode and context, builds its query with `instanceQuery` instead. A new route has to
 * take one of the two, or its clients have no declared way to name the directory.
 */
const query = WorkspaceRoutingQueryFields

/**
 * Joins two sources: `home`, `state` and `config` belong to the engine and are the same for every
 * request, while `worktree` and `directory` come from the instance that the request is for. The
 * identifier is the name under which the schema appears in the OpenAPI document, so renaming it
 * changes what generated clients see.
 */
const Path = Schema.Struct({
  home: String,
  state: String,
  config: String,
  worktree: String,
  directory: String,
}).annotate({ identifier: "Path" })

/** What there is to know of a directory. */
export class InstanceGroup extends HttpApiGroup.make("instance")
  .add(
    HttpApiEndpoint.post("dispose", "/instance/dispose", {
      query,
      success: described(Boolean, "Instance disposed"),
    }).annotateMerge(named("instance.dispose", "Dispose instance", "Close the directory and release what it holds.")),
    HttpApiEndpoint.get("path", "/path", { query, success: Path }).annotateMerge(
      named("path.get", "Get paths", "Get the directories of the engine and of the project."),
    ),
    HttpApiEndpoint.get("vcs", "/vcs", { query, success: described(Vcs.VcsInfo, "VCS info") }).annotateMerge(
      named("vcs.get", "Get VCS info", "Get the current and the default branch."),
    ),
    HttpApiEndpoint.get("vcsStatus", "/vcs/status", {
      query,
      success: described(Schema.Array(Vcs.VcsFileStatus), "Changed files"),
    }).annotateMerge(named("vcs.status", "Get VCS status", "Get the files that differ from the last commit.")),
    HttpApiEndpoint.get("vcsDiff", "/vcs/diff", {
      query: instanceQuery({
        mode: Vcs.Mode,
        context: Schema.optional(QueryCount),
      }),
      success: described(Schema.Array(Vcs.VcsFileDiff), "VCS diff"),
    }).annotateMerge(named("vcs.diff", "Get VCS diff", "Get what changed since the last commit or on the branch.")),
    HttpApiEndpoint.get("vcsDiffRaw", "/vcs/diff/raw", {
      query,
      success: String.pipe(HttpApiSchema.asText({ contentType: "text/x-diff; charset=utf-8" })),
    }).annotateMerge(named("vcs.diff.raw", "Get raw VCS diff", "Get all changes as a patch for another working tree.")),
    HttpApiEndpoint.post("vcsApply", "/vcs/apply", {
      query,
      payload: Vcs.ApplyInput,
      success: described(Vcs.ApplyResult, "VCS patch applied"),
      error: VcsApplyError,
    }).annotateMerge(named("vcs.apply", "Apply VCS patch", "Apply a patch to the working tree.")),
    HttpApiEndpoint.get("command", "/command", {
      query,
      success: described(Schema.Array(Command.Info), "List of commands"),
    }).annotateMerge(named("command.list", "List commands", "Get the named prompts of the directory.")),
    HttpApiEndpoint.get("agent", "/agent", {
      query,
      success: described(Schema.Array(Agent.Info), "List of agents"),
    }).annotateMerge(named("app.agents", "List agents", "Get the agents of the directory.")),
    HttpApiEndpoint.get("skill", "/skill", {
      query,
      success: described(Schema.Array(Skill.Info), "List of skills"),
    }).annotateMerge(named("app.skills", "List skills", "Get the skills of the directory.")),
    HttpApiEndpoint.get("lsp", "/lsp", {
      query,
      success: described(Schema.Array(LSP.Status), "LSP server status"),
    }).annotateMerge(named("lsp.status", "Get LSP status", "Get the language servers that run for the directory.")),
    HttpApiEndpoint.get("formatter", "/formatter", {
      query,
      success: described(Schema.Array(Format.Status), "Formatter status"),
    }).annotateMerge(
      named("formatter.status", "Get formatter status", "Get the formatters of the directory, and which can be used."),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(
    OpenApi.annotations({ title: "instance", description: "Experimental HttpApi instance read routes." }),
  ) {}
