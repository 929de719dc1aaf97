/*
 * Builds whole model records from a provider, a package and an id, with defaults for all the rest:
 * no costs, no address, active status. Changes are spread last and replace whole fields, so a
 * given `limit` must be complete. Capabilities are the exception, being merged with the defaults
 * one by one.
 */
import { modalities } from "../catalog/fromCatalux.ts"
import * as ModelV2 from "../ModelV2.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import * as ProviderV2 from "../ProviderV2.ts"

/**
 * One value shared by all models made with the default input, so it must not be changed in place.
 */
const all = modalities(["text", "audio", "image", "video", "pdf"])

/** A model that can do everything, unless `changes` say otherwise. */
export const modelOf = (
  provider: string,
  npm: string,
  id: string,
  {
    capabilities,
    ...changes
  }: Partial<Omit<ProviderV1.Model, "capabilities">> & {
    /**
     * `{ toolcall: false }` leaves the other capabilities at their defaults, but a given `input`
     * replaces the default one as a whole.
     */
    readonly capabilities?: Partial<ProviderV1.Capabilities>
  } = {},
): ProviderV1.Model => ({
  id: ModelV2.ID.make(id),
  providerID: ProviderV2.ID.make(provider),
  api: { id, npm, url: "" },
  name: id,
  capabilities: {
    temperature: true,
    reasoning: true,
    attachment: true,
    toolcall: true,
    input: all,
    output: modalities(["text"]),
    interleaved: false,
    ...capabilities,
  },
  cost: { input: 0, output: 0, cache: { read: 0, write: 0 } },
  limit: { context: 200_000, output: 64_000 },
  status: "active",
  options: {},
  headers: {},
  release_date: "",
  ...changes,
})
