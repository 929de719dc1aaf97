/** The error and, one after the other, what lies behind it. */
export function* causes(error: unknown): Generator<object, void> {
  const seen = new Set<unknown>()
  for (let cause = error; typeof cause === "object" && cause !== null && !seen.has(cause);) {
    yield cause
    seen.add(cause)
    cause = "cause" in cause ? cause.cause : undefined
  }
}
