import { Struct } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { ProjectID } from "../../../../foundation/identifier/ProjectID.ts"
import * as ProjectCopy from "../../../../project/worktree/ProjectCopy.ts"
import { ProjectCopyError } from "../../../answer/apiErrors.ts"
import { LocationMiddleware, LocationQuery } from "../../../instance/RequestPlace.ts"
import { named } from "../../endpoint.ts"

const root = "/experimental/project/:projectID/copy"
const common = { params: { projectID: ProjectID }, query: LocationQuery, error: ProjectCopyError }

export class ProjectCopyGroup extends HttpApiGroup.make("server.projectCopy")
  .add(
    HttpApiEndpoint.post("projectCopy.create", root, {
      ...common,
      payload: ProjectCopy.CreateInput.mapFields(Struct.omit(["projectID", "sourceDirectory"])),
      success: ProjectCopy.Copy,
    }).annotateMerge(named("v2.projectCopy.create")),
    HttpApiEndpoint.delete("projectCopy.remove", root, {
      ...common,
      payload: ProjectCopy.RemoveInput.mapFields(Struct.omit(["projectID"])),
    }).annotateMerge(named("v2.projectCopy.remove")),
    HttpApiEndpoint.post("projectCopy.refresh", `${root}/refresh`, common).annotateMerge(
      named("v2.projectCopy.refresh"),
    ),
  )
  .middleware(LocationMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "projectCopy", description: "Project copy management routes." })) {}
