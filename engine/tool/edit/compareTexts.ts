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

const replaced = (before: Lines, after: Lines, { start, end }: ReturnType<typeof sharedEnds>) => {
  const marked = (mark: string, lines: Lines) =>
    lines.flatMap((line) =>
      line.endsWith("\n") ? [mark + line.slice(0, -1)] : [mark + line, "\\ No newline at end of file"],
    )
  const lines = [
    ...marked(" ", before.slice(0, start)),
    ...marked("-", before.slice(start, before.length - end)),
    ...marked("+", after.slice(start, after.length - end)),
    ...marked(" ", before.slice(before.length - end)),
  ]
  return { oldStart: 1, oldLines: before.length, newStart: 1, newLines: after.length, lines }
}

/** Only the part that differs is searched, so a small change in a large file costs little. */
export const diffOf = (path: string, before: string, after: string): Comparison => {
  const [old, now] = [linesOf(before), linesOf(after)]
  const shared = sharedEnds(old, now)
  const skipped = Math.max(0, shared.start - context)
  const left = Math.max(0, shared.end - context)
  const [oldPart, newPart] = [old.slice(skipped, old.length - left), now.slice(skipped, now.length - left)]

  const patch = structuredPatch(path, path, "", "")
  const found = structuredPatch(path, path, oldPart.join(""), newPart.join(""), undefined, undefined, {
    context,
    maxEditLength: mostChanges,
  })
  const ends = { start: shared.start - skipped, end: shared.end - left }
  const hunks = (found?.hunks ?? [replaced(oldPart, newPart, ends)]).map((hunk) => ({
    ...hunk,
    oldStart: hunk.oldStart + skipped,
    newStart: hunk.newStart + skipped,
    lines: hunk.lines.map(cut),
  }))
  const count = (mark: string) =>
    hunks.reduce((sum, { lines }) => sum + lines.filter((line) => line.startsWith(mark)).length, 0)
  return { diff: formatPatch({ ...patch, hunks }), additions: count("+"), deletions: count("-") }
}

/** The same without the indentation that all lines share. */
export const compareTexts = (path: string, before: string, after: string): Comparison => {
  const comparison = diffOf(path, before, after)
  return { ...comparison, diff: trimDiff(comparison.diff) }
}
