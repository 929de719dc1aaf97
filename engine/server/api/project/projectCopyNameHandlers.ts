import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as ProjectCopyName from "../../../loop/ProjectCopyName.ts"
import { InstanceApi } from "../InstanceApi.ts"

export const projectCopyNameHandlers = HttpApiBuilder.group(
  InstanceApi,
  "projectCopyName",
  Effect.fnUntraced(function* (handlers) {
    const names = yield* ProjectCopyName.Service
    return handlers.handleAll({
      generateName: Effect.fn("ProjectCopyHttpApi.generateName")(({ params, payload }) =>
        Effect.map(names.generate(params.projectID, payload.context), (name) => ({ name })),
      ),
    })
  }),
)
