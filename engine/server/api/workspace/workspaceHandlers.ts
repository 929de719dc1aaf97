import { Effect } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { ProjectID } from "../../../foundation/identifier/ProjectID.ts"
import * as InstanceState from "../../../foundation/instance/InstanceState.ts"
import * as Workspace from "../../../share/workspace/Workspace.ts"
import { notFound, VcsApplyError, WorkspaceCreateError, WorkspaceWarpError } from "../../answer/apiErrors.ts"
import { InstanceApi } from "../InstanceApi.ts"

const currentProject = Effect.map(InstanceState.context, ({ project }) => project)

const warpFailure = ({ message }: Error) => new WorkspaceWarpError({ data: { message } })

export const workspaceHandlers = HttpApiBuilder.group(
  InstanceApi,
  "workspace",
  Effect.fnUntraced(function* (handlers) {
    const workspaces = yield* Workspace.Service

    return handlers.handleAll({
      adapters: Effect.fn("WorkspaceHttpApi.adapters")(() => Effect.map(currentProject, workspaces.adapters)),
      list: Effect.fn("WorkspaceHttpApi.list")(() => Effect.flatMap(currentProject, workspaces.list)),
      create: Effect.fn("WorkspaceHttpApi.create")(function* ({ payload }) {
        const projectID = ProjectID.make((yield* currentProject).id)
        return yield* Effect.mapError(
          workspaces.create({ ...payload, projectID }),
          ({ message }) => new WorkspaceCreateError({ data: { message } }),
        )
      }),
      syncList: Effect.fn("WorkspaceHttpApi.syncList")(() => Effect.flatMap(currentProject, workspaces.syncList)),
      status: Effect.fn("WorkspaceHttpApi.status")(function* () {
        const own = new Set((yield* workspaces.list(yield* currentProject)).map(({ id }) => id))
        return (yield* workspaces.status()).filter(({ workspaceID }) => own.has(workspaceID))
      }),
      remove: Effect.fn("WorkspaceHttpApi.remove")(function* ({ params: { id } }) {
        return (yield* workspaces.remove(id)) ?? HttpServerResponse.empty({ status: 200 })
      }),
      warp: Effect.fn("WorkspaceHttpApi.warp")(({ payload: { id, sessionID, copyChanges } }) =>
        workspaces.sessionWarp({ workspaceID: id, sessionID, copyChanges }).pipe(
          Effect.catchTags({
            WorkspaceNotFoundError: (error) => Effect.fail(notFound(error)),
            NotFoundError: (error) => Effect.fail(notFound(error)),
            VcsPatchApplyError: ({ message, reason }) => new VcsApplyError({ data: { message, reason } }),
            WorkspaceSessionEventsNotFoundError: (error) => warpFailure(error),
            WorkspaceSessionWarpHttpError: (error) => warpFailure(error),
            WorkspaceChangesLeftBehind: (error) => warpFailure(error),
          }),
        ),
      ),
    })
  }),
)
