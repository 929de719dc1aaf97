export interface SessionCompletionDeadline {
  /** Never resolves. Rejects when the session was silent or at work for too long. */
  readonly failure: Promise<never>
  /** The session has shown that it lives. */
  readonly activity: () => void
  readonly dispose: () => void
}

/** Limits in milliseconds; what is missing or 0 is no limit. */
export const createSessionCompletionDeadline = ({
  idleTimeoutMs,
  hardTimeoutMs,
}: {
  readonly idleTimeoutMs?: number | undefined
  readonly hardTimeoutMs?: number | undefined
}): SessionCompletionDeadline => {
  const { promise: failure, reject } = Promise.withResolvers<never>()
  failure.catch(() => {})
  const after = (limit: number | undefined, message: string) =>
    limit ? setTimeout(() => reject(new Error(message)), limit) : undefined
  const hard = after(hardTimeoutMs, `Tessaret Session exceeded ${hardTimeoutMs} ms`)
  let disposed = false
  let idle: NodeJS.Timeout | undefined
  const activity = () => {
    clearTimeout(idle)
    if (!disposed) idle = after(idleTimeoutMs, `Tessaret Session was inactive for ${idleTimeoutMs} ms`)
  }
  activity()
  return {
    failure,
    activity,
    dispose: () => {
      disposed = true
      clearTimeout(idle)
      clearTimeout(hard)
    },
  }
}
