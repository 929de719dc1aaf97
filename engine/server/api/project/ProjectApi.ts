import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { ProjectID } from "../../../foundation/identifier/ProjectID.ts"
import { Directories } from "../../../project/ProjectDirectories.ts"
import { Info, UpdatePayload } from "../../../project/ProjectInfo.ts"
import { InvalidRequestError, ProjectNotFoundError } from "../../answer/apiErrors.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, named } from "../endpoint.ts"

const root = "/project"
const query = WorkspaceRoutingQueryFields
const params = { projectID: ProjectID }

export class ProjectGroup extends HttpApiGroup.make("project")
  .add(
    HttpApiEndpoint.get("list", root, {
      query,
      success: described(Schema.Array(Info), "List of projects"),
    }).annotateMerge(
      named("project.list", "List all projects", "Get a list of projects that have been opened with Tessaret."),
    ),
    HttpApiEndpoint.get("current", `${root}/current`, {
      query,
      success: described(Info, "Current project information"),
    }).annotateMerge(
      named(
        "project.current",
        "Get current project",
        "Retrieve the currently active project that Tessaret is working with.",
      ),
    ),
    HttpApiEndpoint.post("initGit", `${root}/git/init`, {
      query,
      success: described(Info, "Project information after git initialization"),
      error: InvalidRequestError,
    }).annotateMerge(
      named(
        "project.initGit",
        "Initialize git repository",
        "Create a git repository for the current project and return the refreshed project info.",
      ),
    ),
    HttpApiEndpoint.patch("update", `${root}/:projectID`, {
      params,
      query,
      payload: UpdatePayload,
      success: described(Info, "Updated project information"),
      error: [BadRequest, ProjectNotFoundError],
    }).annotateMerge(
      named("project.update", "Update project", "Update project properties such as name, icon, and commands."),
    ),
    HttpApiEndpoint.get("directories", `${root}/:projectID/directories`, {
      params,
      query,
      success: described(Directories, "Project directories"),
    }).annotateMerge(
      named("project.directories", "List project directories", "List known local absolute directories for a project."),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "project", description: "Experimental HttpApi project routes." })) {}
