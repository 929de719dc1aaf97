/** Entries of the public catalogue as models of the newer generation. */
import type * as Catalux from "../../catalog/CataluxDocument.ts"
import { prices } from "../../catalog/fromCatalux.ts"
import { deepCopy } from "../../deepMerge.ts"
import * as ModelV2 from "../../ModelV2.ts"
import type { MutableModel } from "../catalog/catalogDraft.ts"

export type Entry = readonly [provider: Catalux.Provider, model: Catalux.Model]

/** The base price, then those for longer contexts. Without prices, all are 0. */
export const cost = (given: Partial<Catalux.Cost> = {}): ReadonlyArray<ModelV2.Cost> => [
  prices(given),
  ...(given.tiers ?? []).map((tier) => ({ tier: { ...tier.tier }, ...prices(tier) })),
  ...(given.context_over_200k
    ? [{ tier: { type: "context", size: 200_000 } as const, ...prices(given.context_over_200k) }]
    : []),
]

const sizeOf = ({ tier }: ModelV2.Cost) => tier?.size

/** A mode's own prices take the place of the model's for the same length of context. */
export const mergeCost = (
  base: ReadonlyArray<ModelV2.Cost>,
  own: Partial<Catalux.Cost> | undefined,
): ReadonlyArray<ModelV2.Cost> => {
  const merged = new Map(base.map((entry) => [sizeOf(entry), entry]))
  for (const entry of own ? cost(own) : []) merged.set(sizeOf(entry), entry)
  return [...merged.values()]
}

export const modeName = ({ name }: Pick<Catalux.Model, "name">, mode: string): string =>
  `${name} ${mode.charAt(0).toUpperCase()}${mode.slice(1)}`

/** In milliseconds since 1970; 0 when nobody knows. */
export const released = (date = ""): number => Date.parse(date) || 0

/** A model with an address of its own is still called through the provider's client package. */
const apiOf = (provider: Catalux.Provider, { id, provider: own = {} }: Catalux.Model): ModelV2.Api => {
  const name = own.npm ?? (own.api === undefined ? undefined : provider.npm)
  const address = own.api !== undefined && { url: own.api }
  const modelID = ModelV2.ID.make(id)
  if (name === undefined) return { id: modelID, type: "native", ...address, settings: {} }
  return { id: modelID, type: "aisdk", package: name, ...address }
}

export interface Mode {
  readonly name: string
  readonly cost: ReadonlyArray<ModelV2.Cost>
  readonly request: NonNullable<Catalux.Mode["provider"]>
}

/** All directories share the catalogue: nothing of it may get into a draft, which others change. */
export const applyModel = (draft: MutableModel, [provider, model]: Entry, mode?: Mode): void => {
  const { family, modalities, limit, tool_call = true, status = "active" } = model
  const known = {
    name: mode?.name ?? model.name,
    family: family === undefined ? undefined : ModelV2.Family.make(family),
    api: apiOf(provider, model),
    capabilities: { tools: tool_call, input: [...(modalities?.input ?? [])], output: [...(modalities?.output ?? [])] },
    variants: [],
    time: { released: released(model.release_date) },
    cost: mode?.cost ?? cost(model.cost),
    status,
    enabled: true,
    limit: { context: limit?.context ?? 0, input: limit?.input, output: limit?.output ?? 0 },
  }
  Object.assign(draft, known)
  Object.assign(draft.request.headers, mode?.request.headers)
  Object.assign(draft.request.body, deepCopy(mode?.request.body))
}
