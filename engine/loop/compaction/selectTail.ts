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

/** As a request would carry it. */
const sizeOf = Effect.fn("SessionCompaction.estimate")((message: WithParts, model: Model) =>
  Effect.map(MessageV2.toModelMessagesEffect([message], model), (converted) => estimate(JSON.stringify(converted))),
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

/** The longest end of a turn that fits. Nothing beyond it is measured: a turn can have a thousand steps. */
const endWithin = Effect.fnUntraced(function* (messages: Messages, { start, end }: Turn, room: number, model: Model) {
  let [first, size] = [end, 0]
  while (first > start) {
    const next = yield* sizeOf(messages[first - 1]!, model)
    if (size + next > room) break
    size += next
    first--
  }
  return { first, size }
})

const tailStart = Effect.fnUntraced(function* (messages: Messages, cfg: MergedConfig, model: Model) {
  const limit = cfg.compaction?.tail_turns ?? DEFAULT_TAIL_TURNS
  const candidates = limit > 0 ? turns(messages).slice(-limit).toReversed() : []
  const budget = tailBudget(cfg, model)
  let total = 0
  let whole: number | undefined
  for (const turn of candidates) {
    const { first, size } = yield* endWithin(messages, turn, budget - total, model)
    if (first > turn.start) {
      if (first < turn.end) return first
      if (whole === undefined) yield* Effect.logInfo("tail fallback", { budget, total })
      return whole
    }
    total += size
    whole = turn.start
  }
  return whole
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
