import * as ModelV2 from "../../../provider/ModelV2.ts"

interface Wish {
  readonly model?: string | undefined
  readonly variant?: string | undefined
}

/** The model that a configuration names, with the variant that it names or that was there. */
export const configuredModel = (wish: Wish, present: ModelV2.Ref | undefined): ModelV2.Ref | undefined => {
  const named = wish.model === undefined ? undefined : ModelV2.parse(wish.model)
  const model = named ? { id: named.modelID, providerID: named.providerID } : present
  const variant = wish.variant === undefined ? present?.variant : ModelV2.VariantID.make(wish.variant)
  return model && { ...model, ...(variant !== undefined && { variant }) }
}
