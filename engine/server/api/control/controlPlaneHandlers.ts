import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as MoveSession from "../../../session/next/MoveSession.ts"
import { ApiMoveSessionError } from "../../answer/apiErrors.ts"
import { RootApi } from "../RootApi.ts"

/** What git says about a patch that doesn't fit helps nobody who moves a session. */
const messageOf = (error: MoveSession.MoveError) =>
  error instanceof MoveSession.ApplyChangesError
    ? "Unable to apply your changes in the destination directory. The files may conflict with existing changes."
    : error.message

export const controlPlaneHandlers = HttpApiBuilder.group(
  RootApi,
  "controlPlane",
  Effect.fnUntraced(function* (handlers) {
    const { moveSession } = yield* MoveSession.Service
    return handlers.handleAll({
      moveSession: Effect.fn("ControlPlaneHttpApi.moveSession")(({ payload }) =>
        Effect.mapError(
          moveSession(payload),
          (error) => new ApiMoveSessionError({ data: { message: messageOf(error) } }),
        ),
      ),
    })
  }),
)
