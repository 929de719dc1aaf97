/** The lines of a text, and the pieces of it that they make up together. */
export interface Lines {
  readonly texts: ReadonlyArray<string>
  /** The same without white space at their ends. */
  readonly trimmed: ReadonlyArray<string>
  /** So many lines from this one on, as they stand in the text, without the last line feed. */
  readonly block: (start: number, count: number) => string
}

export const trim = (line: string): string => line.trim()

export const linesOf = (text: string): Lines => {
  const texts = text.split("\n")
  const starts: Array<number> = [0]
  for (const line of texts) starts.push((starts.at(-1) ?? 0) + line.length + 1)
  return {
    texts,
    trimmed: texts.map(trim),
    block: (start, count) => text.slice(starts[start], (starts[start + count] ?? text.length + 1) - 1),
  }
}

/** Every block of so many lines whose first line may be the right one. */
export function* blocksOf(
  lines: Lines,
  count: number,
  mayStart: (line: number) => boolean = () => true,
): Generator<string> {
  for (let start = 0; start + count <= lines.texts.length; start++) if (mayStart(start)) yield lines.block(start, count)
}
