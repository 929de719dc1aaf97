/**
 * What a model has refused and never answered to: a picture that it can't see, or a text that is too long. It would refuse every
 * later request with that, so it gets less of it.
 */
import { isAccountTrouble } from "../../llm/isAccountTrouble.ts"

export type Refusal = "refused" | "too-long"

/** The provider won't take the same request again. A wrong key or a busy server says nothing of what was sent. */
export const isRefusal = (status: number | undefined, message: string): boolean =>
  [400, 413, 415, 422].includes(status ?? 0) && !isAccountTrouble(message)

/** Says of each message that may be to blame why. `outcomeOf` tells what came of a request to this model. */
export const refused = <A>(
  messages: ReadonlyArray<A>,
  outcomeOf: (message: A) => Refusal | "answered" | undefined,
): ReadonlyMap<A, Refusal> => {
  const found = new Map<A, Refusal>()
  let refusal: Refusal | undefined
  for (const message of messages.toReversed()) {
    if (refusal) found.set(message, refusal)
    const outcome = outcomeOf(message)
    if (outcome === "answered") refusal = undefined
    else if (refusal !== "too-long") refusal = outcome ?? refusal
  }
  return found
}

/** Characters that stay of a text that was too long. */
const RECOGNISABLE = 4000

export const recognisable = (text: string): string =>
  text.length > RECOGNISABLE
    ? `${text.slice(0, RECOGNISABLE)}\n[The rest is left out. All of it is more than you can read.]`
    : text
