import { Schema } from "effect"
import { ProviderMetadata } from "./Content.ts"

const Tokens = Schema.optional(Schema.Finite)

export class Usage extends Schema.Class<Usage>("LLM.Usage")({
  /** The whole prompt, cached or not. */
  inputTokens: Tokens,
  /** Everything generated, reasoning included. */
  outputTokens: Tokens,
  /** What was neither read from the provider's cache nor written to it. */
  nonCachedInputTokens: Tokens,
  cacheReadInputTokens: Tokens,
  cacheWriteInputTokens: Tokens,
  reasoningTokens: Tokens,
  totalTokens: Tokens,
  /** The counts as the provider gave them. */
  providerMetadata: Schema.optional(ProviderMetadata),
}) {
  static from(input: Usage | ConstructorParameters<typeof Usage>[0]): Usage {
    return Usage.make(input)
  }

  get visibleOutputTokens(): number {
    return Math.max(0, (this.outputTokens ?? 0) - (this.reasoningTokens ?? 0))
  }
}
