import { StaleRevision } from "../StaleRevision.ts"

interface Plan {
  readonly revision: number
}

/** Whether two records of one schema say the same. */
export const isSameRecord = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/**
 * Whether a plan has yet to be written, from what the caller believes to be stored. Without an expectation only the
 * first plan may be written, and repeating the stored one does nothing. Anything else is `stale`.
 */
export const needsSaving = (
  current: Plan | undefined,
  plan: Plan,
  expectedRevision: number | undefined,
  stale: string,
): boolean => {
  if (current && expectedRevision === undefined && isSameRecord(current, plan)) return false
  if (current?.revision !== expectedRevision) throw new StaleRevision(stale)
  return true
}
