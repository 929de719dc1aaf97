/** Finds old outputs of tools that a model can do without. */
import { estimate } from "../../llm/estimateTokens.ts"
import type { WithParts } from "../../session/record/Message.ts"
import type { ToolPart } from "../../session/record/Part.ts"

/** In tokens. Less isn't worth it, since providers have the conversation in their caches. */
export const PRUNE_MINIMUM = 20_000
/** The latest outputs that stay, in tokens. */
export const PRUNE_PROTECT = 40_000
const PRUNE_PROTECTED_TOOLS = ["skill"]
const PROTECTED_TURNS = 2

interface Found {
  readonly parts: ReadonlyArray<ToolPart>
  /** In tokens. */
  readonly cleared: number
  readonly total: number
}

/** Those of older turns, the latest first, back to the last summary or to what was cleared before. */
const candidates = function* (messages: ReadonlyArray<WithParts>): Generator<ToolPart> {
  let turns = 0
  for (const { info, parts } of messages.toReversed()) {
    if (info.role === "user") turns++
    if (turns < PROTECTED_TURNS) continue
    if (info.role === "assistant" && info.summary) return
    for (const part of parts.toReversed()) {
      if (part.type !== "tool" || part.state.status !== "completed" || PRUNE_PROTECTED_TOOLS.includes(part.tool))
        continue
      if (part.state.time.compacted !== undefined) return
      yield part
    }
  }
}

/** Takes the whole conversation, the oldest message first. */
export const outputsToPrune = (messages: ReadonlyArray<WithParts>): Found => {
  const parts: Array<ToolPart> = []
  let [cleared, total] = [0, 0]
  for (const part of candidates(messages)) {
    const size = part.state.status === "completed" ? estimate(part.state.output) : 0
    total += size
    if (total <= PRUNE_PROTECT) continue
    cleared += size
    parts.push(part)
  }
  return { parts: cleared > PRUNE_MINIMUM ? parts : [], cleared, total }
}
