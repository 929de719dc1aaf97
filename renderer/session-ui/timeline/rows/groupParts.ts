/*
 * Turns a flat list of timeline items into groups in one pass, keeping their order. Context tools
 * gather in a run, and any other part closes that run and then stands alone. The groups carry ids,
 * not the parts themselves, so a caller has to look the parts up.
 */
import type { Part } from "@vantelo/engine/client/operations"

export interface PartRef {
  readonly messageID: string
  readonly partID: string
}

/** One part, or a run of parts that only gathered context. */
export type PartGroup =
  | { readonly type: "part"; readonly key: string; readonly ref: PartRef }
  | { readonly type: "context"; readonly key: string; readonly refs: readonly PartRef[] }

interface TimelineItem {
  readonly messageID: string
  readonly part: Part
}

const CONTEXT_GROUP_TOOLS: ReadonlySet<string> = new Set(["read", "glob", "grep", "list"])

export const isContextGroupTool = (part: Part): boolean => part.type === "tool" && CONTEXT_GROUP_TOOLS.has(part.tool)

const refOf = ({ messageID, part }: TimelineItem): PartRef => ({ messageID, partID: part.id })

const single = (item: TimelineItem): PartGroup => ({
  type: "part",
  key: `part:${item.messageID}:${item.part.id}`,
  ref: refOf(item),
})

/**
 * The key rests on the first part alone, so it stays the same while the run grows at its end.
 */
const together = (run: readonly [TimelineItem, ...TimelineItem[]]): PartGroup => ({
  type: "context",
  key: `context:${run[0].part.id}`,
  refs: run.map(refOf),
})

/** Folds neighbouring reads and searches together, across messages too. */
export const groupParts = (items: readonly TimelineItem[]): readonly PartGroup[] => {
  const groups: PartGroup[] = []
  let run: TimelineItem[] = []
  // An empty run adds no group. Thus read, grep, text gives one context group with two refs, then
  // one part group.
  const closeRun = () => {
    const [first, ...others] = run
    if (first) groups.push(together([first, ...others]))
    run = []
  }
  for (const item of items) {
    if (isContextGroupTool(item.part)) run.push(item)
    else {
      closeRun()
      groups.push(single(item))
    }
  }
  // A run at the end of the list has no later part to close it.
  closeRun()
  return groups
}
