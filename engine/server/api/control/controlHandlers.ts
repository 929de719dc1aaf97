import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Auth from "../../../foundation/credential/Auth.ts"
import { RootApi } from "../RootApi.ts"

const levels = { debug: "Debug", info: "Info", warn: "Warn", error: "Error" } as const

export const controlHandlers = HttpApiBuilder.group(
  RootApi,
  "control",
  Effect.fnUntraced(function* (handlers) {
    const credentials = yield* Auth.Service

    return handlers.handleAll({
      authSet: Effect.fn("ControlHttpApi.authSet")(({ params, payload }) =>
        Effect.as(Effect.orDie(credentials.set(params.providerID, payload)), true),
      ),
      authRemove: Effect.fn("ControlHttpApi.authRemove")(({ params }) =>
        Effect.as(Effect.orDie(credentials.remove(params.providerID)), true),
      ),
      log: Effect.fn("ControlHttpApi.log")(({ payload: { level, message, extra = {} } }) =>
        Effect.as(Effect.annotateLogs(Effect.logWithLevel(levels[level])(message), extra), true),
      ),
    })
  }),
)
