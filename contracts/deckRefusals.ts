/** Why a deck can't be taken. Its user picks another, or a better copy. */
export type DeckRefusal = (typeof deckRefusals)[number]
export const deckRefusals = [
  "DECK_LOCKED",
  "DECK_DAMAGED",
  "DECK_OUTDATED",
  "DECK_TOO_LONG",
  /** Too far from the formats in which slides are drawn, such as upright. */
  "DECK_MISSHAPEN",
  /** A slide says more than fits onto a page that people can edit. */
  "DECK_TOO_FULL",
] as const
