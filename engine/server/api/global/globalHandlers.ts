import { Effect, type Scope } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Config from "../../../config/Config.ts"
import { InstallationVersion } from "../../../foundation/environment/InstallationVersion.ts"
import * as InstanceStore from "../../../project/InstanceStore.ts"
import { logged } from "../../event/logged.ts"
import { globalEvents } from "../../event/globalEvents.ts"
import { disposeAllInstancesAndEmitGlobalDisposed } from "../../instance/disposeAll.ts"
import { RootApi } from "../RootApi.ts"

export const globalHandlers = HttpApiBuilder.group(
  RootApi,
  "global",
  Effect.fnUntraced(function* (handlers) {
    const config = yield* Config.Service
    const instances = yield* InstanceStore.Service
    const scope: Scope.Scope = yield* Effect.scope
    const disposeAll = (swallowErrors: boolean) =>
      disposeAllInstancesAndEmitGlobalDisposed({ swallowErrors }).pipe(
        Effect.provideService(InstanceStore.Service, instances),
      )

    return handlers
      .handleAll({
        health: Effect.fn("GlobalHttpApi.health")(() =>
          Effect.succeed({ healthy: true as const, version: InstallationVersion }),
        ),
        configGet: Effect.fn("GlobalHttpApi.configGet")(() => config.getGlobal()),
        configUpdate: Effect.fn("GlobalHttpApi.configUpdate")(function* ({ payload }) {
          const { info, changed } = yield* config.updateGlobal(payload)
          if (changed) yield* Effect.forkIn(disposeAll(true), scope)
          return info
        }),
        dispose: Effect.fn("GlobalHttpApi.dispose")(() => Effect.as(disposeAll(false), true)),
      })
      .handleRaw(
        "event",
        Effect.fn("GlobalHttpApi.event")(() => logged("global event", globalEvents)),
      )
  }),
)
