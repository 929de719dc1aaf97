export const WORKFLOW_CANCEL_TIMEOUT_MS = 5_000

/** Cancels, and waits for it no longer than that. */
export const cancelWorkflowSubscription = async (
  cancel: () => Promise<void>,
  timeoutMs = WORKFLOW_CANCEL_TIMEOUT_MS,
): Promise<void> => {
  let timer: NodeJS.Timeout | undefined
  const tooLate = new Promise<never>((_, reject) => {
    const error = new Error("Workflow subscription cancellation timed out")
    error.name = "TimeoutError"
    timer = setTimeout(() => reject(error), timeoutMs)
  })
  try {
    await Promise.race([cancel(), tooLate])
  } finally {
    clearTimeout(timer)
  }
}
