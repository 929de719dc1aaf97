import { assert, layer } from "@effect/vitest"
import { Deferred, Effect, Layer } from "effect"
import * as PluginInternal from "../../agent/next/PluginInternal.ts"
import * as Database from "../../foundation/database/Database.ts"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { disposeInstance } from "../../foundation/instance/instanceRegistry.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as LocationServiceMap from "../../project/LocationServiceMap.ts"
import * as SessionExecution from "../../session/next/SessionExecution.ts"
import type { Info } from "../../session/next/SessionSchema.ts"
import * as SessionStore from "../../session/next/SessionStore.ts"
import * as RunnerExecution from "./RunnerExecution.ts"
import * as SessionRunner from "./SessionRunner.ts"

const started = Deferred.makeUnsafe<void>()
const waiting = Layer.mergeAll(
  Layer.mock(PluginInternal.Service, { ready: () => Effect.void }),
  Layer.mock(SessionRunner.Service, {
    run: () => Effect.andThen(Deferred.succeed(started, undefined), Effect.never),
  }),
)

/** A session's folder bears its name. */
const find = (id: SessionID) => Effect.succeed({ location: { directory: AbsolutePath.make(`/${id}`) } } as Info)

const services = LayerNode.compile(RunnerExecution.node, [
  [Database.node, Database.layerFromPath(":memory:")],
  [EventV2.node, Layer.mock(EventV2.Service, { listen: () => Effect.succeed(Effect.void) })],
  [LocationServiceMap.node, Layer.mock(LocationServiceMap.Service, { get: () => waiting as never })],
  [SessionStore.node, Layer.mock(SessionStore.Service, { get: find })],
])

layer(services)("runs", (it) => {
  it.effect("end with their folder, also one that waits for an answer", () =>
    Effect.gen(function* () {
      const { active, wake } = yield* SessionExecution.Service
      const [closed, open] = [SessionID.make("ses_closed"), SessionID.make("ses_open")]
      yield* wake(open)
      yield* wake(closed)
      yield* Deferred.await(started)
      yield* Effect.promise(() => disposeInstance(`/${closed}`))
      assert.deepStrictEqual([...(yield* active)], [open])
    }),
  )
})
