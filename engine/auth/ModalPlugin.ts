/** Modal tells by itself which models it runs at the moment. */
import { Effect } from "effect"
import type { ServerPlugin } from "../plugin/PluginHooks.ts"
import type * as ProviderV1 from "../provider/ProviderV1.ts"
import type { LoginTools } from "./LoginTools.ts"
import * as ModalModels from "./modal/ModalModels.ts"

export const ModalPlugin =
  ({ run }: Pick<LoginTools, "run">): ServerPlugin =>
  () => ({
    provider: {
      id: "modal",
      models: async (record, { auth }) => {
        const { models } = record as ProviderV1.Info
        const key = auth?.type === "api" ? auth.key : process.env["MODAL_PROXY_TOKEN"]
        const baseURL = Object.values(models)[0]?.api.url
        if (!key || !baseURL) return {}
        const logFailure = ({ message }: { readonly message: string }) =>
          // The catalogue may be old, but a moment without network would take all models away.
          Effect.as(Effect.logWarning("the models of Modal are those of the catalogue", { message }), models)
        return run(ModalModels.get(baseURL, key, models).pipe(Effect.catch(logFailure)))
      },
    },
  })
