/**
 * Ways to find a text that a model remembers nearly right, from the strictest to the most lenient. Each yields pieces of
 * the content that may be meant, and doesn't look further than it is asked.
 */
import { escape } from "effect/RegExp"
import { type Anchored, anchoredBy, type Span, spansBetween } from "./anchors.ts"
import { levenshtein } from "./levenshtein.ts"
import { blocksOf, type Lines, linesOf, trim } from "./Lines.ts"

export type Replacer = (content: string, find: string) => Iterable<string>

export const SimpleReplacer: Replacer = (_, find) => [find]

export const LineTrimmedReplacer: Replacer = (content, find) => {
  const written = find.split("\n").map(trim)
  const wanted = find.endsWith("\n") ? written.slice(0, -1) : written
  const lines = linesOf(content)
  return blocksOf(lines, wanted.length, (start) => wanted.every((line, index) => line === lines.trimmed[start + index]))
}

export const SINGLE_CANDIDATE_SIMILARITY_THRESHOLD = 0.65
export const MULTIPLE_CANDIDATES_SIMILARITY_THRESHOLD = 0.65

/** How much the lines between the anchors have in common, from 0 to 1. */
const similarityOf = ({ trimmed }: Lines, { start, count }: Span, { lines }: Anchored) => {
  const compared = Math.min(lines.length, count) - 2
  if (compared <= 0) return 1
  let sum = 0
  for (let index = 1; index <= compared; index++) {
    const [a, b] = [trimmed[start + index]!, lines[index]!]
    const longest = Math.max(a.length, b.length)
    if (longest > 0) sum += 1 - levenshtein(a, b) / longest
  }
  return sum / compared
}

export const BlockAnchorReplacer: Replacer = function* (content, find) {
  const wanted = anchoredBy(find)
  if (!wanted) return
  const lines = linesOf(content)
  const tolerance = Math.max(1, Math.floor(wanted.lines.length * 0.25))
  const candidates = [...spansBetween(lines, wanted)]
    .filter(({ count }) => Math.abs(count - wanted.lines.length) <= tolerance)
    .map((span) => ({ span, similarity: similarityOf(lines, span, wanted) }))
  const [best] = candidates.toSorted((a, b) => b.similarity - a.similarity)
  const threshold =
    candidates.length === 1 ? SINGLE_CANDIDATE_SIMILARITY_THRESHOLD : MULTIPLE_CANDIDATES_SIMILARITY_THRESHOLD
  if (best && best.similarity >= threshold) yield lines.block(best.span.start, best.span.count)
}

const withSingleSpaces = (text: string) => text.replace(/\s+/g, " ").trim()

export const WhitespaceNormalizedReplacer: Replacer = function* (content, find) {
  const wanted = withSingleSpaces(find)
  const words = new RegExp(wanted.split(" ").map(escape).join("\\s+"))
  const lines = linesOf(content)
  const normalized = lines.texts.map(withSingleSpaces)
  for (const [index, line] of lines.texts.entries()) {
    if (normalized[index] === wanted) yield line
    else if (normalized[index]?.includes(wanted)) yield words.exec(line)?.[0] ?? ""
  }
  if (!find.includes("\n")) return
  const count = find.split("\n").length
  for (const block of blocksOf(lines, count, (start) => wanted.startsWith(normalized[start]!)))
    if (withSingleSpaces(block) === wanted) yield block
}

const dedent = (text: string) => {
  const lines = text.split("\n")
  const indents = lines.map((line) => line.search(/\S/)).filter((indent) => indent >= 0)
  const shared = indents.reduce((least, indent) => Math.min(least, indent), Infinity)
  return lines.map((line) => (/\S/.test(line) ? line.slice(shared) : line)).join("\n")
}

export const IndentationFlexibleReplacer: Replacer = function* (content, find) {
  const wanted = dedent(find)
  const [first = "", ...others] = find.split("\n")
  const lines = linesOf(content)
  const blocks = blocksOf(lines, others.length + 1, (start) => lines.trimmed[start] === trim(first))
  for (const block of blocks) if (dedent(block) === wanted) yield block
}

const controls: Readonly<Record<string, string>> = { n: "\n", t: "\t", r: "\r" }

const unescape = (text: string) => text.replace(/\\([ntr'"`\\\n$])/g, (_, letter: string) => controls[letter] ?? letter)

export const EscapeNormalizedReplacer: Replacer = function* (content, find) {
  const wanted = unescape(find)
  if (content.includes(wanted)) yield wanted
  for (const block of blocksOf(linesOf(content), wanted.split("\n").length)) if (unescape(block) === wanted) yield block
}

export const TrimmedBoundaryReplacer: Replacer = function* (content, find) {
  const wanted = trim(find)
  if (wanted === find) return
  if (content.includes(wanted)) yield wanted
  for (const block of blocksOf(linesOf(content), find.split("\n").length)) if (trim(block) === wanted) yield block
}

/** Whether half of the lines between the anchors are the same. */
const sharesContext = ({ trimmed }: Lines, { start }: Span, { lines }: Anchored) => {
  const pairs = lines.slice(1, -1).map((line, index) => [line, trimmed[start + 1 + index]] as const)
  const written = pairs.filter(([a, b]) => a !== "" || b !== "")
  return written.filter(([a, b]) => a === b).length >= written.length / 2
}

export const ContextAwareReplacer: Replacer = function* (content, find) {
  const wanted = anchoredBy(find)
  if (!wanted) return
  const lines = linesOf(content)
  for (const span of spansBetween(lines, wanted))
    if (span.count === wanted.lines.length && sharesContext(lines, span, wanted))
      yield lines.block(span.start, span.count)
}

export const replacers: ReadonlyArray<Replacer> = [
  SimpleReplacer,
  LineTrimmedReplacer,
  BlockAnchorReplacer,
  WhitespaceNormalizedReplacer,
  IndentationFlexibleReplacer,
  EscapeNormalizedReplacer,
  TrimmedBoundaryReplacer,
  ContextAwareReplacer,
]
