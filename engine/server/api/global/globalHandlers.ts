/*
 * Answers the server-wide routes. Most handlers return values that the API encodes, while the
 * upgrade and the event stream are raw and make their own responses. A changed configuration and
 * an explicit dispose share one way of closing all instances, but differ in whether the client
 * waits for it and learns of errors. A finished upgrade is announced on the global bus.
 */
import { Effect, Result, Schema, type Scope } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Config from "../../../config/Config.ts"
import { InstallationVersion } from "../../../foundation/environment/InstallationVersion.ts"
import { GlobalBus } from "../../../foundation/event/GlobalBus.ts"
import * as Installation from "../../../package/installation/Installation.ts"
import * as InstallationEvent from "../../../package/installation/InstallationEvent.ts"
import * as InstanceStore from "../../../project/InstanceStore.ts"
import { logged } from "../../event/logged.ts"
import { globalEvents } from "../../event/globalEvents.ts"
import { disposeAllInstancesAndEmitGlobalDisposed } from "../../instance/disposeAll.ts"
import { assertKnownNames } from "../config/assertKnownNames.ts"
import { RootApi } from "../RootApi.ts"
import { UpgradeInput } from "./GlobalApi.ts"

/**
 * Parses the JSON and checks the shape in one step, so both kinds of mistake end in the same
 * failure.
 */
const readUpgrade = Schema.decodeUnknownEffect(Schema.fromJsonString(UpgradeInput))

/**
 * Has the shape of the failing side of the upgrade result. The raw handler bypasses the schema, so
 * the two have to be kept alike by hand.
 */
const refusal = (status: number, error: string) => HttpServerResponse.jsonUnsafe({ success: false, error }, { status })

export const globalHandlers = HttpApiBuilder.group(
  RootApi,
  "global",
  Effect.fnUntraced(function* (handlers) {
    const config = yield* Config.Service
    const instances = yield* InstanceStore.Service
    const installation = yield* Installation.Service
    // The scope in which the group was built, which outlives a single request; work forked into it
    // isn't stopped when the response is sent.
    const scope: Scope.Scope = yield* Effect.scope
    // Hands over the store taken above, so the effect can also run in the background without
    // asking the request for it.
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
        configUpdate: Effect.fn("GlobalHttpApi.configUpdate")(function* ({ payload, request }) {
          // Has to come before the update: if it fails, nothing has been written yet.
          yield* assertKnownNames(request)
          const { info, changed } = yield* config.updateGlobal(payload)
          // Open instances are closed after a real change only. The client gets its answer without
          // waiting, so nobody is left to receive an error and errors are swallowed.
          if (changed) yield* Effect.forkIn(disposeAll(true), scope)
          return info
        }),
        dispose: Effect.fn("GlobalHttpApi.dispose")(() => Effect.as(disposeAll(false), true)),
      })
      .handleRaw(
        "upgrade",
        Effect.fn("GlobalHttpApi.upgrade")(function* ({ request }) {
          // An empty body counts as `{}`, which means an upgrade to the latest version.
          const body = yield* Effect.result(Effect.flatMap(request.text, (text) => readUpgrade(text || "{}")))
          if (Result.isFailure(body)) return refusal(400, "Invalid request body")
          const method = yield* installation.method()
          if (method === "unknown") return refusal(400, "Unknown installation method")
          // `||` and not `??`, so that an empty target also asks for the latest version of the
          // installation method.
          const version = body.success.target || (yield* installation.latest(method))
          const upgraded = yield* Effect.result(installation.upgrade(method, version))
          if (Result.isFailure(upgraded)) return refusal(500, upgraded.failure.message)
          // Reached only when the upgrade succeeded; each refusal has returned before.
          GlobalBus.emit("event", {
            directory: "global",
            payload: { type: InstallationEvent.Updated.type, properties: { version } },
          })
          return HttpServerResponse.jsonUnsafe({ success: true, version })
        }),
      )
      .handleRaw(
        "event",
        Effect.fn("GlobalHttpApi.event")(() => logged("global event", globalEvents)),
      )
  }),
)
