import * as HttpApi from "effect/http-api/HttpApi"
import { SchemaErrorMiddleware } from "../answer/schemaErrors.ts"
import { HealthGroup } from "./health/HealthApi.ts"

/** The newer generation of routes, all below "/api/". */
export class ServerApi extends HttpApi.make("server").add(HealthGroup).middleware(SchemaErrorMiddleware) {}
