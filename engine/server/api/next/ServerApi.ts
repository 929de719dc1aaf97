import * as HttpApi from "effect/http-api/HttpApi"
import * as OpenApi from "effect/http-api/OpenApi"
import { SchemaErrorMiddleware } from "../../answer/schemaErrors.ts"
import { AdmissionMiddleware } from "./AdmissionMiddleware.ts"
import { EventGroup } from "./event/EventApi.ts"
import { FileSystemGroup } from "./files/FileSystemApi.ts"
import { HealthGroup } from "./health/HealthApi.ts"
import { LocationGroup } from "./catalog/CatalogApi.ts"
import { MessageGroup } from "./session/MessageApi.ts"
import { SessionGroup } from "./session/SessionApi.ts"

/** The newer generation of routes, through which other programs run sessions. */
export class ServerApi extends HttpApi.make("server")
  .add(HealthGroup, LocationGroup, SessionGroup, MessageGroup, FileSystemGroup, EventGroup)
  .middleware(AdmissionMiddleware)
  .middleware(SchemaErrorMiddleware)
  .annotateMerge(
    OpenApi.annotations({
      title: "tessaret HttpApi",
      version: "0.0.1",
      description: "Experimental HttpApi surface for selected instance routes.",
    }),
  ) {}
