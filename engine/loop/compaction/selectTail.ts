/** Which of the latest messages stay as they are beside a summary. */
import { Effect } from "effect"
import type { MergedConfig } from "../../config/MergedConfig.ts"
import type { MessageID } from "../../foundation/identifier/MessageID.ts"
import { estimate } from "../../llm/estimateTokens.ts"
import type { Model } from "../../provider/ProviderV1.ts"
import * as MessageV2 from "../../session/MessageV2.ts"
import type { WithParts } from "../../session/record/Message.ts"
import { usable } from "../retry/overflow.ts"

const DEFAULT_TAIL_TURNS = 2
const MIN_PRESERVE_RECENT_TOKENS = 2000
const MAX_PRESERVE_RECENT_TOKENS = 8000

type Messages = ReadonlyArray<WithParts>

export interface Selection {
  /** To be summarised. */
  readonly head: Messages
  readonly tail_start_id?: MessageID | undefined
}

/** As a request would carry them. */
const sizeOf = Effect.fn("SessionCompaction.estimate")((messages: Messages, model: Model) =>
  Effect.map(MessageV2.toModelMessagesEffect(messages, model), (converted) => estimate(JSON.stringify(converted))),
)

const tailBudget = (cfg: MergedConfig, model: Model): number => {
  const quarter = Math.floor(usable({ cfg, model }) * 0.25)
  const { preserve_recent_tokens: configured } = cfg.compaction ?? {}
  return configured ?? Math.min(Math.max(quarter, MIN_PRESERVE_RECENT_TOKENS), MAX_PRESERVE_RECENT_TOKENS)
}

interface Turn {
  readonly start: number
  readonly end: number
}

/** A request for a summary belongs to the turn before it. */
const turns = (messages: Messages): ReadonlyArray<Turn> => {
  const starts = messages.flatMap(({ info, parts }, index) =>
    info.role === "user" && !parts.some(({ type }) => type === "compaction") ? [index] : [],
  )
  return starts.map((start, index) => ({ start, end: starts[index + 1] ?? messages.length }))
}

/** The longest end of a turn that fits, without what the user said. */
const splitTurn = Effect.fnUntraced(function* (messages: Messages, { start, end }: Turn, room: number, model: Model) {
  if (room <= 0) return undefined
  for (let first = start + 1; first < end; first++)
    if ((yield* sizeOf(messages.slice(first, end), model)) <= room) return first
  return undefined
})

const tailStart = Effect.fnUntraced(function* (messages: Messages, cfg: MergedConfig, model: Model) {
  const limit = cfg.compaction?.tail_turns ?? DEFAULT_TAIL_TURNS
  const candidates = limit > 0 ? turns(messages).slice(-limit).toReversed() : []
  const budget = tailBudget(cfg, model)
  let total = 0
  let first: number | undefined
  for (const turn of candidates) {
    const size = yield* sizeOf(messages.slice(turn.start, turn.end), model)
    if (total + size > budget) {
      const split = yield* splitTurn(messages, turn, budget - total, model)
      if (split === undefined && first === undefined) yield* Effect.logInfo("tail fallback", { budget, size, total })
      return split ?? first
    }
    total += size
    first = turn.start
  }
  return first
})

export const selectTail = Effect.fn("SessionCompaction.select")(function* (
  messages: Messages,
  cfg: MergedConfig,
  model: Model,
) {
  const first = yield* tailStart(messages, cfg, model)
  // With everything kept, there would be nothing to summarise.
  if (!first) return { head: messages } satisfies Selection
  return { head: messages.slice(0, first), tail_start_id: messages[first]?.info.id } satisfies Selection
})
