/**
 * Keeps shared sessions up to date at the share service. What isn't shared never leaves the machine. `SessionShare` is for
 * users: it also notes the link in the session.
 */
import { Context, Effect, Layer, Schedule } from "effect"
import * as Account from "../config/Account.ts"
import * as Config from "../config/Config.ts"
import * as Database from "../foundation/database/Database.ts"
import { Flag } from "../foundation/environment/Flag.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { httpClient } from "../foundation/service/LayerNodePlatform.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as Provider from "../provider/Provider.ts"
import * as Session from "../session/Session.ts"
import * as Storage from "../session/storage/Storage.ts"
import { followSessions } from "./followSessions.ts"
import * as ShareRemovals from "./ShareRemovals.ts"
import * as ShareService from "./ShareService.ts"
import * as ShareStore from "./ShareStore.ts"

export { ShareError, ShareSchema } from "./ShareService.ts"

type Failure = Effect.Error<ReturnType<ShareService.ShareService["create"]>>

export interface Interface {
  /** Begins to follow the sessions of the current directory. */
  readonly init: () => Effect.Effect<void>
  /** Where the next request goes to. */
  readonly url: () => Effect.Effect<string, Failure>
  readonly request: () => Effect.Effect<ShareService.Target, Failure>
  /** From here on everybody with the link can read the session. With sharing off, the record is empty. */
  readonly create: (sessionID: SessionID) => Effect.Effect<ShareService.ShareSchema, Failure>
  /** Has the service delete what it knows of the session. */
  readonly remove: (sessionID: SessionID) => Effect.Effect<void, Failure>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/ShareNext") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const isOff = Flag.TESSARET_DISABLE_SHARE
    const events = yield* EventV2Bridge.Service
    const providers = yield* Provider.Service
    const sessions = yield* Session.Service
    const service = yield* ShareService.make
    const store = ShareStore.make(yield* Database.Service)

    const removals = yield* ShareRemovals.make(yield* Storage.Service, service, store)
    if (!isOff) yield* Effect.forkScoped(Effect.repeat(removals.catchUp, Schedule.spaced("10 minutes")))

    const follow = followSessions({ events, providers, sessions, service, store, removals })
    const state = yield* InstanceState.make((instance) => Effect.withSpan(follow(instance), "ShareNext.state"))

    return Service.of({
      init: Effect.fn("ShareNext.init")(() => (isOff ? Effect.void : Effect.asVoid(InstanceState.get(state)))),
      url: Effect.fn("ShareNext.url")(() => Effect.map(service.target, ({ baseUrl }) => baseUrl)),
      request: Effect.fn("ShareNext.request")(() => service.target),
      create: Effect.fn("ShareNext.create")((sessionID) =>
        isOff
          ? Effect.succeed({ id: "", url: "", secret: "" })
          : InstanceState.useEffect(state, ({ create }) => create(sessionID)),
      ),
      remove: Effect.fn("ShareNext.remove")((sessionID) =>
        isOff ? Effect.void : InstanceState.useEffect(state, ({ remove }) => remove(sessionID)),
      ),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Account.node,
    Config.node,
    Database.node,
    EventV2Bridge.node,
    Provider.node,
    Session.node,
    Storage.node,
    httpClient,
  ],
})

export const use = serviceUse(Service)
