import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { optionalOmitted } from "../../../foundation/event/optionalOmitted.ts"
import { ProjectID } from "../../../foundation/identifier/ProjectID.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { named } from "../endpoint.ts"

export class ProjectCopyNameGroup extends HttpApiGroup.make("projectCopyName")
  .add(
    HttpApiEndpoint.post("generateName", "/experimental/project/:projectID/copy/generate-name", {
      params: { projectID: ProjectID },
      query: WorkspaceRoutingQueryFields,
      payload: Schema.Struct({ context: optionalOmitted(Schema.String) }),
      success: Schema.Struct({ name: Schema.String }),
    }).annotateMerge(
      named(
        "experimental.projectCopy.generateName",
        "Generate project copy name",
        "Generate a short name for a project copy from task context.",
      ),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "projectCopy", description: "Project copy naming routes." })) {}
