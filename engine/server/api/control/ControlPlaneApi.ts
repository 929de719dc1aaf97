import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import * as MoveSession from "../../../session/next/MoveSession.ts"
import { ApiMoveSessionError } from "../../answer/apiErrors.ts"
import { described, named } from "../endpoint.ts"

export class ControlPlaneGroup extends HttpApiGroup.make("controlPlane")
  .add(
    HttpApiEndpoint.post("moveSession", "/experimental/control-plane/move-session", {
      payload: MoveSession.Input,
      success: described(HttpApiSchema.NoContent, "Session moved"),
      error: ApiMoveSessionError,
    }).annotateMerge(
      named(
        "experimental.controlPlane.moveSession",
        "Move session",
        "Move a session to another project directory, optionally transferring local changes.",
      ),
    ),
  )
  .annotateMerge(OpenApi.annotations({ title: "controlPlane", description: "Control-plane orchestration routes." })) {}
