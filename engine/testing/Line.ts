/** How an answer reaches its client. */
import type { Content, Cut, Refusal } from "./answers.ts"
import type { Ending } from "./protocols/Protocol.ts"

/** An answer that is being given. */
export interface Output {
  readonly content: (content: Content) => void
  readonly end: () => void
  /** The provider reports this after the answer has begun. */
  readonly fail: (refusal: Refusal) => void
}

export interface Line {
  /** In place of an answer. */
  readonly refuse: (refusal: Refusal) => void
  /** Nothing is sent before the first content. */
  readonly open: (ending: Ending) => Output
  readonly hasBegun: () => boolean
  readonly cut: (how: Cut) => void
  readonly outcome: Promise<"answered" | "abandoned">
}
