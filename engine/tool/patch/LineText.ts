/** A text as lines that know how they end, so that each can stay as it is. */
export interface Line {
  readonly text: string
  readonly end: string
}

const withEnd = (line: string): Line =>
  line.endsWith("\r") ? { text: line.slice(0, -1), end: "\r\n" } : { text: line, end: "\n" }

/** A last line without an end gets that of the one before. */
export const linesOf = (text: string): ReadonlyArray<Line> => {
  const pieces = text.split("\n")
  const last = pieces.at(-1)!
  const lines = pieces.slice(0, -1).map(withEnd)
  return last === "" ? lines : [...lines, { text: last, end: lines.at(-1)?.end ?? "\n" }]
}

/** Every text ends with one line end: an empty last line is taken for it. */
export const textOf = (lines: ReadonlyArray<Line>): string => {
  const shown = lines.at(-1)?.text === "" ? lines.slice(0, -1) : lines
  return shown.map(({ text, end }) => text + end).join("")
}
