const MOST_OPEN_FILES = 32

/**
 * Does the same work for many files, a limited number at a time, and gives the results in their order. After a failure
 * no further work begins, and what was under way has ended when the failure comes back.
 */
export const mapFiles = async <Result>(
  files: readonly string[],
  work: (file: string) => Promise<Result>,
): Promise<Result[]> => {
  const results: Result[] = []
  const queue = numbered(files)
  const takeTurns = async () => {
    // Leaving this loop by a failure closes the queue for all.
    for (const [index, file] of queue) results[index] = await work(file)
  }
  const ended = await Promise.allSettled(Array.from({ length: MOST_OPEN_FILES }, takeTurns))
  for (const end of ended) if (end.status === "rejected") throw end.reason
  return results
}

function* numbered(files: readonly string[]) {
  yield* files.entries()
}
