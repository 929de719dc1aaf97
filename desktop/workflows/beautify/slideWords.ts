import type { BeautifySlideLock } from "@vantelo/contracts/beautify"

/** Everything that a slide says, each text as often as it stands there. Where it stands doesn't matter. */
export const stringsFor = ({ texts, tables, charts, diagrams }: BeautifySlideLock): readonly string[] => {
  const found = [
    ...texts.map(({ text }) => text),
    ...tables.flatMap(({ cells }) => cells.map(({ text }) => text)),
    ...charts.flatMap(({ categories, series }) => [
      ...categories,
      ...series.flatMap(({ name, values }) => [name, ...values]),
    ]),
    ...diagrams.flatMap(({ textItems }) => textItems),
  ]
  return found.filter((value) => value !== null && value !== "").map(String)
}

export interface WordDifference {
  readonly missing: readonly string[]
  readonly unexpected: readonly string[]
}

/** What would have to be added and taken away to get the expected texts, in any order. */
export const multisetDifference = (expected: readonly string[], actual: readonly string[]): WordDifference => {
  const left = new Map<string, number>()
  for (const text of actual) left.set(text, (left.get(text) ?? 0) + 1)
  const missing = expected.filter((text) => {
    const count = left.get(text) ?? 0
    if (count > 0) left.set(text, count - 1)
    return count === 0
  })
  return { missing, unexpected: [...left].flatMap(([text, count]) => Array.from({ length: count }, () => text)) }
}

export const isSame = ({ missing, unexpected }: WordDifference): boolean => missing.length + unexpected.length === 0

/** Both lists get their share, so that a long one doesn't hide the other. */
export const differenceDetail = ({ missing, unexpected }: WordDifference, length = 1000): string => {
  const parts = [
    ["Missing", missing],
    ["unexpected", unexpected],
  ] as const
  const told = parts.filter(([, texts]) => texts.length > 0)
  const room = Math.floor(length / told.length) - 2
  return told.map(([name, texts]) => shortened(`${name}: ${listed(texts)}`, room)).join("; ")
}

const LONGEST = 160

const listed = (texts: readonly string[]) => texts.map((text) => `"${shortened(text, LONGEST)}"`).join(", ")

const shortened = (text: string, length: number) =>
  text.length <= length ? text : `${text.slice(0, length - 1).toWellFormed()}…`
