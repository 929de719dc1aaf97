import type { Model } from "../../provider/ProviderV1.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"

const modalities = { text: true, audio: false, image: true, video: false, pdf: true }

/** The model that gives the answers of `sessionStore.ts`. */
export const opus: Model = {
  id: ModelV2.ID.make("opus"),
  providerID: ProviderV2.ID.anthropic,
  api: { id: "opus", url: "", npm: "@ai-sdk/anthropic" },
  name: "Opus",
  capabilities: {
    temperature: true,
    reasoning: true,
    attachment: true,
    toolcall: true,
    input: modalities,
    output: modalities,
    interleaved: false,
  },
  cost: { input: 3, output: 15, cache: { read: 0.3, write: 3.75 } },
  limit: { context: 200_000, output: 8_000 },
  status: "active",
  options: {},
  headers: {},
  release_date: "",
}
