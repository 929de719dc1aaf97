/*
 * Splits a written model name at its first slash into the ids of the provider and the model.
 */
import * as ModelV2 from "../ModelV2.ts"
import * as ProviderV2 from "../ProviderV2.ts"

export interface ModelReference {
  readonly providerID: ProviderV2.ID
  readonly modelID: ModelV2.ID
}

/** "provider/model". The model's own id may have slashes. */
export const parseModel = (text: string): ModelReference => {
  // "a/b/c" gives the provider "a" and the rest ["b", "c"], joined again to "b/c". Without a slash
  // the rest is empty and the model id is made from an empty text.
  const [provider = "", ...model] = text.split("/")
  return { providerID: ProviderV2.ID.make(provider), modelID: ModelV2.ID.make(model.join("/")) }
}
