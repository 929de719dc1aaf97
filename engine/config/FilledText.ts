/**
 * A text whose references were replaced by what they stand for, and that still knows how its author wrote it. Errors
 * quote the written form: what a reference stands for may be a secret.
 */
export interface FilledText {
  readonly text: string
  readonly written: string
  /** Where a place in `text` lies in `written`; all of an insertion lies at its reference. */
  readonly writtenOffset: (offset: number) => number
}

/** Puts `text` in the place of what stands from `start` to `end`. */
export interface Insertion {
  readonly start: number
  readonly end: number
  readonly text: string
}

export const asWritten = (text: string): FilledText => ({ text, written: text, writtenOffset: (offset) => offset })

const offsetBefore = (insertions: ReadonlyArray<Insertion>, offset: number) => {
  let grown = 0
  for (const { start, end, text } of insertions) {
    if (offset < start + grown) break
    if (offset < start + grown + text.length) return start
    grown += text.length - (end - start)
  }
  return offset - grown
}

/** The insertions stand in order and don't overlap. */
export const fill = (source: FilledText, insertions: ReadonlyArray<Insertion>): FilledText => {
  const kept = insertions.map(({ start }, index) => source.text.slice(insertions[index - 1]?.end ?? 0, start))
  return {
    text: insertions.map(({ text }, index) => kept[index] + text).join("") + source.text.slice(insertions.at(-1)?.end),
    written: source.written,
    writtenOffset: (offset) => source.writtenOffset(offsetBefore(insertions, offset)),
  }
}

const quoted = /"((?:[^"\\\n]|\\.)*)"/g

/** Names keys in messages, with a stand-in for those that came out of a reference. */
export const keyNamesOf = ({ text, written }: FilledText): ((key: string) => string) => {
  if (text === written) return (key) => key
  const names = new Set(Array.from(written.matchAll(quoted), ([, name]) => name))
  return (key) => (names.has(JSON.stringify(key).slice(1, -1)) ? key : "(from a reference)")
}
