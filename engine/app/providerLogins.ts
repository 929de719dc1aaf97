/** The logins of the newer generation, by the provider plugins that they belong to. */
import { Effect, Layer } from "effect"
import { loginSettings } from "../auth/LoginSettings.ts"
import { hostedAccount } from "../auth/next/hostedAccount.ts"
import { openaiLogins } from "../auth/next/openaiLogins.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import * as ProviderLogins from "../provider/next/plugins/ProviderLogins.ts"

const layer = Layer.effect(
  ProviderLogins.Service,
  Effect.map(Effect.orDie(loginSettings), ({ openai, hosted }) => ({
    openai: openaiLogins(openai),
    tessaret: hostedAccount(hosted),
  })),
)

export const providerLogins = makeGlobalNode({ service: ProviderLogins.Service, layer, deps: [] })
