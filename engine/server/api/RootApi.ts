import * as HttpApi from "effect/http-api/HttpApi"
import { SchemaErrorMiddleware } from "../answer/schemaErrors.ts"
import { ControlGroup } from "./control/ControlApi.ts"
import { ControlPlaneGroup } from "./control/ControlPlaneApi.ts"
import { GlobalGroup } from "./global/GlobalApi.ts"

/** Routes that need no directory. */
export class RootApi extends HttpApi.make("tessaret-root")
  .add(ControlGroup, ControlPlaneGroup, GlobalGroup)
  .middleware(SchemaErrorMiddleware) {}
