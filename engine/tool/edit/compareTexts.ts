import { formatPatch, structuredPatch } from "diff"
import { trimDiff } from "./trimDiff.ts"

export interface Comparison {
  /** For people to look at, not to be applied. */
  readonly diff: string
  /** Lines. */
  readonly additions: number
  readonly deletions: number
}

const context = 4

/** The search for the fewest changes takes time that grows with their square. Beyond this, everything between counts as new. */
const mostChanges = 1000

/** Lines, old and new together. The whole engine waits for the search. */
const mostSearched = 200_000

/** Of the lines that are replaced without a search, on each side. */
const mostShown = 10_000

/** A picture within a page is a line of megabytes, which nobody looks at and each message would hold. */
const longestLine = 2000

const cut = (line: string) =>
  line.length <= longestLine ? line : `${line.slice(0, longestLine)}… (${line.length - longestLine} more characters)`

const linesOf = (text: string) => text.match(/[^\n]*\n|[^\n]+$/g) ?? []

type Lines = ReadonlyArray<string>

/** How many lines are the same at the start and, after those, at the end. */
const sharedEnds = (before: Lines, after: Lines) => {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let end = 0
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++
  return { start, end }
}

const marked = (mark: string, lines: Lines) =>
  lines.flatMap((line) =>
    line.endsWith("\n") ? [mark + line.slice(0, -1)] : [mark + line, "\\ No newline at end of file"],
  )

/** People allow a change by its diff, so it says at once that it isn't whole, and where. */
const notWhole = " … This change is too long to be shown whole. Look for the lines that say how much is left out."

const beginning = (mark: string, lines: Lines) => {
  const left = lines.length - mostShown
  if (left <= 0) return marked(mark, lines)
  return [...marked(mark, lines.slice(0, mostShown)), `${mark}… (${left} more lines are left out here)`]
}

const countOf = (lines: Lines, marks: string) => lines.filter((line) => marks.includes(line.charAt(0))).length

const replaced = (before: Lines, after: Lines, { start, end }: ReturnType<typeof sharedEnds>) => {
  const removed = before.slice(start, before.length - end)
  const added = after.slice(start, after.length - end)
  const lines = [
    ...(Math.max(removed.length, added.length) > mostShown ? [notWhole] : []),
    ...marked(" ", before.slice(0, start)),
    ...beginning("-", removed),
    ...beginning("+", added),
    ...marked(" ", before.slice(before.length - end)),
  ]
  const hunk = { oldStart: 1, oldLines: countOf(lines, " -"), newStart: 1, newLines: countOf(lines, " +"), lines }
  return { hunks: [hunk], additions: added.length, deletions: removed.length }
}

/** Nothing when that would take too long. */
const searched = (path: string, before: Lines, after: Lines) => {
  if (before.length + after.length > mostSearched) return undefined
  const options = { context, maxEditLength: mostChanges }
  const found = structuredPatch(path, path, before.join(""), after.join(""), undefined, undefined, options)
  if (!found) return undefined
  const count = (mark: string) => found.hunks.reduce((sum, { lines }) => sum + countOf(lines, mark), 0)
  return { hunks: found.hunks, additions: count("+"), deletions: count("-") }
}

/** Only the part that differs is searched, so a small change in a large file costs little. */
export const diffOf = (path: string, before: string, after: string): Comparison => {
  const [old, now] = [linesOf(before), linesOf(after)]
  const shared = sharedEnds(old, now)
  const skipped = Math.max(0, shared.start - context)
  const left = Math.max(0, shared.end - context)
  const [oldPart, newPart] = [old.slice(skipped, old.length - left), now.slice(skipped, now.length - left)]

  const patch = structuredPatch(path, path, "", "")
  const ends = { start: shared.start - skipped, end: shared.end - left }
  const found = searched(path, oldPart, newPart) ?? replaced(oldPart, newPart, ends)
  const hunks = found.hunks.map((hunk) => ({
    ...hunk,
    oldStart: hunk.oldStart + skipped,
    newStart: hunk.newStart + skipped,
    lines: hunk.lines.map(cut),
  }))
  return { diff: formatPatch({ ...patch, hunks }), additions: found.additions, deletions: found.deletions }
}

/** The same without the indentation that all lines share. */
export const compareTexts = (path: string, before: string, after: string): Comparison => {
  const comparison = diffOf(path, before, after)
  return { ...comparison, diff: trimDiff(comparison.diff) }
}
