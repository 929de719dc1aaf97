/** As Node, SQLite and Python say it. */
const complaint = /no space left|disk is full|not enough space|disk quota exceeded/i

/**
 * Whether something failed because a file didn't fit. What was written of it is gone by then, so that a look at the disk
 * may find room again.
 */
export const isDiskFull = (failure: unknown): boolean => {
  if (!(failure instanceof Error)) return false
  const others = failure instanceof AggregateError ? failure.errors : []
  return complaint.test(failure.message) || [failure.cause, ...others].some(isDiskFull)
}
