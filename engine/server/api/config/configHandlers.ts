import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { BadRequest } from "effect/http-api/HttpApiError"
import * as Config from "../../../config/Config.ts"
import * as FSUtil from "../../../foundation/filesystem/FSUtil.ts"
import * as InstanceState from "../../../foundation/instance/InstanceState.ts"
import * as InstanceStore from "../../../project/InstanceStore.ts"
import * as Provider from "../../../provider/Provider.ts"
import { markInstanceForDisposal } from "../../instance/afterResponse.ts"
import { InstanceApi } from "../InstanceApi.ts"
import { assertKnownNames } from "./assertKnownNames.ts"

export const configHandlers = HttpApiBuilder.group(
  InstanceApi,
  "config",
  Effect.fnUntraced(function* (handlers) {
    const config = yield* Config.Service
    const files = yield* FSUtil.Service
    const instances = yield* InstanceStore.Service
    const providers = yield* Provider.Service

    return handlers.handleAll({
      get: Effect.fn("ConfigHttpApi.get")(() => config.get()),
      update: Effect.fn("ConfigHttpApi.update")(function* ({ payload, request }) {
        yield* assertKnownNames(request)
        // The sessions of a directory that is gone can be read, but it must not come back.
        if (!(yield* files.existsSafe(yield* InstanceState.directory))) return yield* new BadRequest()
        yield* config.update(payload)
        yield* markInstanceForDisposal(instances)
        return payload
      }),
      providers: Effect.fn("ConfigHttpApi.providers")(() => Effect.map(providers.list(), Provider.listConfigured)),
    })
  }),
)
