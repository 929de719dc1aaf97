/** The lines of a log that still fit into the output, and how many there were if not all do. */
export const boundLogs = (lines: ReadonlyArray<string>, total: number, budget: number) => {
  let left = budget
  const tooLong = lines.findIndex((line) => {
    left -= Buffer.byteLength(line) + 1
    return left < 0
  })
  const kept = tooLong === -1 ? lines : lines.slice(0, tooLong)
  if (kept.length === total) return { logs: lines, isCut: false }
  return { logs: [...kept, `[logs truncated: showing ${kept.length} of ${total} lines]`], isCut: true }
}
