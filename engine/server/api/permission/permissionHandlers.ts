import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Permission from "../../../permission/Permission.ts"
import { InstanceApi } from "../InstanceApi.ts"
import { unknownPermission } from "./unknownPermission.ts"

export const permissionHandlers = HttpApiBuilder.group(
  InstanceApi,
  "permission",
  Effect.fnUntraced(function* (handlers) {
    const permissions = yield* Permission.Service
    return handlers.handleAll({
      list: Effect.fn("PermissionHttpApi.list")(() => permissions.list()),
      reply: Effect.fn("PermissionHttpApi.reply")(({ params, payload }) =>
        Effect.as(Effect.mapError(permissions.reply({ ...params, ...payload }), unknownPermission), true),
      ),
    })
  }),
)
