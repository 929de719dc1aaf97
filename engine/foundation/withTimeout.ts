/** Settles like the operation, or fails after so many milliseconds. The operation itself goes on. */
export const withTimeout = async <A>(operation: Promise<A>, ms: number): Promise<A> => {
  const { promise, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(() => reject(new Error(`Operation timed out after ${ms}ms`)), ms)
  try {
    return await Promise.race([operation, promise])
  } finally {
    clearTimeout(timer)
  }
}
