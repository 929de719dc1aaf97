interface Searches {
  readonly exa?: boolean
  readonly parallel?: boolean
}

/** The engine's own provider brings a search; others need one that was switched on. */
export const webSearchEnabled = (providerID: string, { exa = false, parallel = false }: Searches = {}): boolean =>
  providerID === "tessaret" || exa || parallel

/** These models were trained to change files by patches. */
const writesPatches = (modelID: string) => modelID.includes("gpt-") && !/oss|gpt-4/.test(modelID)

/** Whether a tool of that id is of use to the model. */
export const isForModel =
  (providerID: string, modelID: string, searches: Searches) =>
  ({ id }: { readonly id: string }): boolean => {
    if (id === "websearch") return webSearchEnabled(providerID, searches)
    if (id === "apply_patch") return writesPatches(modelID)
    return id === "edit" || id === "write" ? !writesPatches(modelID) : true
  }
