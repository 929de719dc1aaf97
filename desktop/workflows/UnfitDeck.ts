import type { DeckRefusal } from "@vantelo/contracts/deckRefusals"
import { PlanBlocked } from "./PlanBlocked.ts"

/** The deck itself won't do, whatever is tried. Its user has to pick another. */
export class UnfitDeck extends PlanBlocked {
  override readonly name = "UnfitDeck"
  readonly refusal: DeckRefusal

  constructor(refusal: DeckRefusal, reason: string, options?: ErrorOptions) {
    super(`This deck can't be taken: ${reason}`, options)
    this.refusal = refusal
  }

  /** The presentation runtime tells in words why it can't read a deck. */
  static unreadable(complaint: string, options?: ErrorOptions): UnfitDeck {
    const [, refusal = "DECK_DAMAGED"] = complaints.find(([words]) => words.test(complaint)) ?? []
    return new UnfitDeck(refusal, complaint, options)
  }
}

const complaints: readonly (readonly [words: RegExp, refusal: DeckRefusal])[] = [
  [/encrypted with a password/, "DECK_LOCKED"],
  [/old PowerPoint format/, "DECK_OUTDATED"],
  [/more than \d+ slides/, "DECK_TOO_LONG"],
]
