import type * as ModelV2 from "../../ModelV2.ts"
import type * as ProviderV2 from "../../ProviderV2.ts"

const isBare = ({ type, url, settings = {} }: ModelV2.Api) =>
  type === "native" && url === undefined && Object.keys(settings).length === 0

const apiOf = (provider: ProviderV2.Api, model: ModelV2.Api): ModelV2.Api => {
  if (isBare(model)) return { ...provider, id: model.id }
  if (provider.type !== "aisdk" || model.type !== "aisdk") return model
  const url = model.url ?? provider.url
  return { ...model, ...(url !== undefined && { url }), settings: { ...provider.settings, ...model.settings } }
}

/** A model as it is called: with the address, the settings and the headers of its provider under its own. */
export const withProvider = ({ api, request }: ProviderV2.Info, model: ModelV2.Info): ModelV2.Info => ({
  ...model,
  api: apiOf(api, model.api),
  request: {
    ...model.request,
    headers: { ...request.headers, ...model.request.headers },
    body: { ...request.body, ...model.request.body },
  },
})
