import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Permissions from "../../../../agent/next/Permissions.ts"
import * as Location from "../../../../foundation/event/Location.ts"
import type { SessionID } from "../../../../foundation/identifier/SessionID.ts"
import * as PermissionSaved from "../../../../permission/next/PermissionSaved.ts"
import type * as PermissionV2 from "../../../../permission/next/PermissionV2.ts"
import { PermissionNotFoundError, unknownSession } from "../../../answer/apiErrors.ts"
import { answerHere, here, hereFilled } from "../../../instance/RequestPlace.ts"
import { ServerApi } from "../ServerApi.ts"

interface Owned {
  readonly sessionID: SessionID
  readonly requestID: PermissionV2.ID
}

const missingRequest = ({ requestID }: Pick<Owned, "requestID">) =>
  new PermissionNotFoundError({ requestID, message: `Permission request not found: ${requestID}` })

/** Another session's request is none of this one's business. */
const find = Effect.fnUntraced(function* ({ sessionID, requestID }: Owned) {
  const request = yield* Permissions.use.get(requestID)
  return request?.sessionID === sessionID ? request : yield* missingRequest({ requestID })
})

const projectHere = here(
  Location.node,
  Effect.map(Location.Service, ({ project }) => project.id),
)

export const permissionHandlers = HttpApiBuilder.group(
  ServerApi,
  "server.permission",
  Effect.fnUntraced(function* (handlers) {
    const saved = yield* PermissionSaved.Service
    return handlers.handleAll({
      "permission.request.list": Effect.fn("PermissionsHttpApi.requests")(() =>
        answerHere(Permissions.node, Permissions.use.list()),
      ),
      "permission.saved.list": Effect.fn("PermissionsHttpApi.saved")(function* ({ query }) {
        return { data: yield* saved.list({ projectID: query.projectID ?? (yield* projectHere) }) }
      }),
      "permission.saved.remove": Effect.fn("PermissionsHttpApi.forget")(({ params: { id } }) => saved.remove(id)),
      "session.permission.create": Effect.fn("PermissionsHttpApi.create")(function* ({ params, payload }) {
        const asked = Effect.mapError(Permissions.use.ask({ ...params, ...payload }), unknownSession)
        return { data: yield* hereFilled(Permissions.node, asked) }
      }),
      "session.permission.list": Effect.fn("PermissionsHttpApi.list")(function* ({ params: { sessionID } }) {
        return { data: yield* here(Permissions.node, Permissions.use.forSession(sessionID)) }
      }),
      "session.permission.get": Effect.fn("PermissionsHttpApi.get")(function* ({ params }) {
        return { data: yield* here(Permissions.node, find(params)) }
      }),
      "session.permission.reply": Effect.fn("PermissionsHttpApi.reply")(({ params, payload }) => {
        const reply = Permissions.use.reply({ requestID: params.requestID, ...payload })
        return here(Permissions.node, Effect.andThen(find(params), Effect.mapError(reply, missingRequest)))
      }),
    })
  }),
)
