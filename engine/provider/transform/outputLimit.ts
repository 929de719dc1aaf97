/** How much a model may answer, in tokens. */
import type * as ProviderV1 from "../ProviderV1.ts"

type Limited = Pick<ProviderV1.Model, "limit">

/** The most that one call asks for. */
export const OUTPUT_TOKEN_MAX = 32_000

/** Where nobody knows the limit: providers refuse a call that asks for more than the model has. */
const CAUTIOUS_LIMIT = 16_384

const guessOf = ({ limit: { context } }: Limited) =>
  context > 0 ? Math.min(CAUTIOUS_LIMIT, Math.ceil(context / 4)) : CAUTIOUS_LIMIT

/** A limit of 0 is an unknown one. */
export const outputLimitOf = (model: Limited): number => (model.limit.output > 0 ? model.limit.output : guessOf(model))

/** What a call asks for. `outputTokenMax` is the operator's own ceiling. */
export const maxOutputTokens = (model: Limited, outputTokenMax?: number): number => {
  if (model.limit.output > 0) return Math.min(model.limit.output, outputTokenMax ?? OUTPUT_TOKEN_MAX)
  return outputTokenMax ?? guessOf(model)
}
