/** How much of a model's context a conversation may fill. */
import type { MergedConfig } from "../../config/MergedConfig.ts"
import type { Model } from "../../provider/ProviderV1.ts"
import { maxOutputTokens } from "../../provider/transform/ProviderTransform.ts"
import type { Tokens } from "../../session/record/Tokens.ts"

/** The most that is kept free for the answer, where the model counts it apart from the input. */
const COMPACTION_BUFFER = 20_000

interface Input {
  readonly cfg: Pick<MergedConfig, "compaction">
  readonly model: Pick<Model, "limit">
  /** The operator's own limit for answers. */
  readonly outputTokenMax?: number | undefined
}

/** In tokens. 0 means that nobody knows the limit, or that the answer alone fills it. */
export const usable = ({ cfg, model, outputTokenMax }: Input): number => {
  const { context, input } = model.limit
  if (context === 0) return 0
  const answer = maxOutputTokens(model, outputTokenMax)
  if (!input) return Math.max(context - answer, 0)
  return Math.max(input - (cfg.compaction?.reserved ?? Math.min(COMPACTION_BUFFER, answer)), 0)
}

export const isOverflow = ({ tokens, ...input }: Input & { readonly tokens: Tokens }): boolean => {
  if (input.cfg.compaction?.auto === false || input.model.limit.context === 0) return false
  const { total, cache } = tokens
  return (total || tokens.input + tokens.output + cache.read + cache.write) >= usable(input)
}
