import { NamedError } from "../../foundation/error/NamedError.ts"
import { RefusedPrompt } from "../../loop/RefusedPrompt.ts"
import { ModelNotFoundError, NoModelsError, NoProvidersError } from "../../provider/registryErrors.ts"

const refusals = [RefusedPrompt, ModelNotFoundError, NoModelsError]

const howToGetOne = "set the variable of a provider's key, such as ANTHROPIC_API_KEY, or name one in tessaret.json"

/** Why a prompt can't be answered, if whoever sent it can mend that. */
export const refusalOf = (failure: unknown): string | undefined => {
  if (failure instanceof NoProvidersError) return `${failure.message}: ${howToGetOne}`
  // An agent or a command that doesn't exist.
  if (failure instanceof NamedError.Unknown) return failure.data.message
  return refusals.some((kind) => failure instanceof kind) ? (failure as Error).message : undefined
}
