/**
 * Adds up changed lines and shares five bars among added, deleted and neutral. Missing counts are
 * zero. Small changes get few coloured bars, and the three numbers make up five for whole,
 * non-negative counts.
 */
interface Changes {
  readonly additions?: number | undefined
  readonly deletions?: number | undefined
}

/** How many of five bars stand for what was added, what was deleted, and for neither. */
export interface ChangeBlocks {
  readonly added: number
  readonly deleted: number
  readonly neutral: number
}

const all = 5

export const sumOf = (changes: Changes | readonly Changes[]) => {
  const list = Array.isArray(changes) ? (changes as readonly Changes[]) : [changes as Changes]
  const total = (field: keyof Changes) => list.reduce((sum, change) => sum + (change[field] ?? 0), 0)
  return { additions: total("additions"), deletions: total("deletions") }
}

const blocks = (added: number, deleted: number): ChangeBlocks => ({
  added,
  deleted,
  neutral: Math.max(0, all - added - deleted),
})

/** A few lines take few bars, however much of the change they are. */
const cappedBlocks = (share: number, lines: number) => {
  const wanted = Math.max(1, Math.round(share))
  if (lines <= 5) return Math.min(wanted, 1)
  return lines <= 10 ? Math.min(wanted, 2) : wanted
}

export const changeBlocks = (additions: number, deletions: number): ChangeBlocks => {
  const sum = additions + deletions
  if (sum < all) return blocks(Math.min(additions, 1), Math.min(deletions, 1))
  // If one side is zero this is Infinity, which counts as lopsided below.
  const ratio = Math.max(additions, deletions) / Math.min(additions, deletions)
  // Four coloured bars leave one neutral: 30 added and 10 deleted lines give 3, 1 and 1.
  const colored = sum < 20 || ratio < 4 ? 4 : all
  const addedShare = (additions / sum) * colored
  const deletedShare = (deletions / sum) * colored
  const added = additions > 0 ? cappedBlocks(addedShare, additions) : 0
  const deleted = deletions > 0 ? cappedBlocks(deletedShare, deletions) : 0
  if (added + deleted <= colored) return blocks(added, deleted)
  // Rounding up can ask for too many bars, and the larger share gives way. For 97 added and 3
  // deleted, 5 and 1 are wanted of five, so it becomes 4 and 1.
  return addedShare > deletedShare ? blocks(colored - deleted, deleted) : blocks(added, colored - added)
}
