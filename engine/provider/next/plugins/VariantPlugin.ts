/** Gives models the levels of reasoning that the catalogue doesn't tell of. Runs after all that names models. */
import { defaultPackage } from "../../client/clientPackages.ts"
import * as ModelV2 from "../../ModelV2.ts"
import { withProvider } from "../catalog/withProvider.ts"
import { define } from "./ProviderPlugin.ts"

type Variant = ModelV2.Info["variants"][number]

const level = (id: string): Variant => ({
  id: ModelV2.VariantID.make(id),
  headers: {},
  body: { reasoning_effort: id },
})

/** For GLM 5.2, however an endpoint writes its name. */
export const generate = ({ id, api }: ModelV2.Info): ReadonlyArray<Variant> => {
  const isCompatible = api.type === "aisdk" && api.package === defaultPackage
  return isCompatible && /glm-5(?:[.-]|p)2/.test(`${id} ${api.id}`.toLowerCase()) ? [level("high"), level("max")] : []
}

export const VariantPlugin = define({
  id: "variant",
  effect: ({ catalog }) =>
    catalog.transform((draft) => {
      for (const { provider, models } of draft.provider.list())
        for (const model of models.values())
          for (const variant of generate(withProvider(provider, model))) {
            if (model.variants.some(({ id }) => id === variant.id)) continue
            draft.model.update(provider.id, model.id, ({ variants }) => variants.push(structuredClone(variant)))
          }
    }),
})
