/** The plugins that come with the engine, in load order. */
import { Effect, Layer } from "effect"
import { loginSettings } from "../auth/LoginSettings.ts"
import * as LoginTools from "../auth/LoginTools.ts"
import { XaiAuthPlugin } from "../auth/XaiAuthPlugin.ts"
import * as Auth from "../foundation/credential/Auth.ts"
import * as Renewal from "../foundation/login/Renewal.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import * as InternalPlugins from "../plugin/InternalPlugins.ts"

const layer = Layer.effect(
  InternalPlugins.Service,
  Effect.gen(function* () {
    const { xai } = yield* Effect.orDie(loginSettings)
    const tools = yield* LoginTools.make
    return () => [{ name: "XaiAuthPlugin", server: XaiAuthPlugin(tools, xai) }]
  }),
)

export const internalPlugins = makeGlobalNode({
  service: InternalPlugins.Service,
  layer,
  deps: [Auth.node, Renewal.node],
})
