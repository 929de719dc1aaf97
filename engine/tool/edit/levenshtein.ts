/** Two lines as long as this take a moment. Of longer ones, such as those of a minified file, the middles count as different. */
const mostCells = 4_000_000

const sharedStart = (a: string, b: string) => {
  let length = 0
  while (length < a.length && length < b.length && a[length] === b[length]) length++
  return length
}

const sharedEnd = (a: string, b: string) => {
  let length = 0
  while (length < a.length && length < b.length && a.at(-1 - length) === b.at(-1 - length)) length++
  return length
}

/** The fewest characters to insert, remove or replace that make one text of the other. */
export const levenshtein = (a: string, b: string): number => {
  const start = sharedStart(a, b)
  const end = sharedEnd(a.slice(start), b.slice(start))
  const [from, to] = [a.slice(start, a.length - end), b.slice(start, b.length - end)]
  if (from.length * to.length > mostCells) return Math.max(from.length, to.length)

  const row = Uint32Array.from({ length: to.length + 1 }, (_, column) => column)
  for (let line = 1; line <= from.length; line++) {
    let diagonal = line - 1
    row[0] = line
    for (let column = 1; column <= to.length; column++) {
      const above = row[column]!
      const substituted = diagonal + (from[line - 1] === to[column - 1] ? 0 : 1)
      row[column] = Math.min(substituted, above + 1, row[column - 1]! + 1)
      diagonal = above
    }
  }
  return row[to.length]!
}
