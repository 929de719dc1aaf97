import * as HttpApi from "effect/http-api/HttpApi"
import * as OpenApi from "effect/http-api/OpenApi"
import { SchemaErrorMiddleware } from "../../answer/schemaErrors.ts"
import { AdmissionMiddleware } from "./AdmissionMiddleware.ts"
import { ProjectCopyGroup } from "./copies/ProjectCopyApi.ts"
import { EventGroup } from "./event/EventApi.ts"
import { FileSystemGroup } from "./files/FileSystemApi.ts"
import { HealthGroup } from "./health/HealthApi.ts"
import {
  AgentGroup,
  CommandGroup,
  LocationGroup,
  ModelGroup,
  ProviderGroup,
  ReferenceGroup,
  SkillGroup,
} from "./catalog/CatalogApi.ts"
import { CredentialGroup, IntegrationGroup } from "./integration/IntegrationApi.ts"
import { PermissionGroup } from "./permission/PermissionApi.ts"
import { QuestionGroup } from "./question/QuestionApi.ts"
import { MessageGroup } from "./session/MessageApi.ts"
import { SessionGroup } from "./session/SessionApi.ts"
import { PtyGroup } from "./terminal/PtyApi.ts"

/** The newer generation of routes, through which other programs run sessions. */
export class ServerApi extends HttpApi.make("server")
  .add(
    HealthGroup,
    LocationGroup,
    AgentGroup,
    SessionGroup,
    MessageGroup,
    ModelGroup,
    ProviderGroup,
    IntegrationGroup,
    CredentialGroup,
    PermissionGroup,
    FileSystemGroup,
    CommandGroup,
    SkillGroup,
    EventGroup,
    PtyGroup,
    QuestionGroup,
    ReferenceGroup,
    ProjectCopyGroup,
  )
  .middleware(AdmissionMiddleware)
  .middleware(SchemaErrorMiddleware)
  .annotateMerge(
    OpenApi.annotations({
      title: "tessaret HttpApi",
      version: "0.0.1",
      description: "Experimental HttpApi surface for selected instance routes.",
    }),
  ) {}
