type Spelling = (line: string) => string

const typewriter: ReadonlyArray<[RegExp, string]> = [
  [/[\u2018-\u201b]/g, "'"],
  [/[\u201c-\u201f]/g, '"'],
  [/[\u2010-\u2015]/g, "-"],
  [/\u2026/g, "..."],
  [/\u00a0/g, " "],
]

/** From the strictest to the most lenient. */
const spellings: ReadonlyArray<Spelling> = [
  (line) => line,
  (line) => line.trimEnd(),
  (line) => line.trim(),
  (line) => typewriter.reduce((text, [typeset, plain]) => text.replace(typeset, plain), line.trim()),
]

/**
 * Where these lines stand, from the line `start` on; -1 if nowhere. The whole text is searched for the exact lines before
 * any difference is allowed. With `atEnd`, the end of the text comes first.
 */
export const seekSequence = (
  lines: ReadonlyArray<string>,
  pattern: ReadonlyArray<string>,
  start: number,
  atEnd = false,
): number => {
  const last = lines.length - pattern.length
  if (pattern.length === 0 || last < start) return -1
  for (const spell of spellings) {
    const wanted = pattern.map(spell)
    const isAt = (place: number) => wanted.every((line, index) => spell(lines[place + index]!) === line)
    if (atEnd && isAt(last)) return last
    for (let place = start; place <= last; place++) if (isAt(place)) return place
  }
  return -1
}
