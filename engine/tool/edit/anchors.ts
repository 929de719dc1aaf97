import { type Lines, trim } from "./Lines.ts"

/** What is looked for by its first and last line. */
export interface Anchored {
  readonly lines: ReadonlyArray<string>
  readonly first: string
  readonly last: string
}

export const anchoredBy = (find: string): Anchored | undefined => {
  const written = find.split("\n").map(trim)
  if (written.length < 3) return undefined
  const lines = find.endsWith("\n") ? written.slice(0, -1) : written
  return { lines, first: lines[0]!, last: lines.at(-1)! }
}

export interface Span {
  readonly start: number
  readonly count: number
}

/** From each first line to the nearest last line after it, with at least one line between them. */
export function* spansBetween({ trimmed }: Lines, { first, last }: Anchored): Generator<Span> {
  let end = 0
  for (const [start, line] of trimmed.entries()) {
    if (line !== first) continue
    end = trimmed.indexOf(last, Math.max(end, start + 2))
    if (end === -1) return
    yield { start, count: end - start + 1 }
  }
}
