let latest = 0

/**
 * Now, for a new message. No two messages of this engine share their time, so that a conversation keeps its order, and an
 * answer is always later than what it answers.
 */
export const messageTime = (): number => {
  latest = Math.max(Date.now(), latest + 1)
  return latest
}
