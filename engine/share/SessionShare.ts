/** Sharing as users ask for it: by hand, or by itself for each new session. */
import { Context, Effect, Layer, Schema } from "effect"
import * as Config from "../config/Config.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as Session from "../session/Session.ts"
import * as ShareNext from "./ShareNext.ts"

export class SharingDisabled extends Schema.TaggedError<SharingDisabled>()("SharingDisabled", {}) {
  override get message() {
    return "Sharing is disabled in configuration"
  }
}

type Create = ShareNext.Interface["create"]
type Failure = Effect.Error<ReturnType<Create>>

export interface Interface {
  /** Creates a session, and shares it where the configuration wants that. Nobody waits for the share. */
  readonly create: Session.Interface["create"]
  readonly share: (sessionID: SessionID) => Effect.Effect<ShareNext.ShareSchema, Failure | SharingDisabled>
  readonly unshare: (sessionID: SessionID) => Effect.Effect<void, Failure>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/SessionShare") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const { autoShare } = yield* RuntimeFlags.Service
    const sessions = yield* Session.Service
    const shares = yield* ShareNext.Service
    const scope = yield* Effect.scope

    const share = Effect.fn("SessionShare.share")(function* (sessionID: SessionID) {
      if ((yield* config.get()).share === "disabled") return yield* new SharingDisabled()
      const created = yield* shares.create(sessionID)
      yield* sessions.setShare({ sessionID, share: { url: created.url } })
      return created
    })

    return Service.of({
      share,
      unshare: Effect.fn("SessionShare.unshare")(function* (sessionID) {
        yield* shares.remove(sessionID)
        yield* sessions.setShare({ sessionID, share: undefined })
      }),
      create: Effect.fn("SessionShare.create")(function* (input) {
        const session = yield* sessions.create(input)
        if (session.parentID) return session
        if (autoShare || (yield* config.get()).share === "auto") {
          yield* Effect.forkIn(Effect.ignoreCause(share(session.id)), scope)
        }
        return session
      }),
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, RuntimeFlags.node, Session.node, ShareNext.node],
})

export const use = serviceUse(Service)
