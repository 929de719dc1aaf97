import { Result } from "effect"
import { splitBom } from "../../file/FileMutation.ts"
import { Refusal } from "../Refusal.ts"
import { generateUnifiedDiff } from "./generateUnifiedDiff.ts"
import { type Chunk, newLines, oldLines } from "./Hunk.ts"
import { type Line, linesOf, textOf } from "./LineText.ts"
import { seekSequence } from "./seekSequence.ts"
import { shiftLine } from "./shiftLine.ts"

export interface Derived {
  readonly unified_diff: string
  /** Without the byte-order mark. */
  readonly content: string
  readonly bom: boolean
}

/** What takes the place of so many lines from `start` on. */
interface Replacement {
  readonly start: number
  readonly count: number
  readonly lines: ReadonlyArray<Line>
}

const isOld = (line: string) => !line.startsWith("+")
const isNew = (line: string) => !line.startsWith("-")

/** Models take the end of the last line for an empty line after it. */
const withoutLastEmptyLine = ({ lines }: Chunk): ReadonlyArray<string> | undefined => {
  const [lastOld, lastNew] = [lines.findLastIndex(isOld), lines.findLastIndex(isNew)]
  if (lines[lastOld]?.slice(1) !== "") return undefined
  const goes = lines[lastNew]?.slice(1) === ""
  return lines.flatMap((line, index) => {
    const [old, now] = [isOld(line) && index !== lastOld, isNew(line) && !(goes && index === lastNew)]
    if (old) return [now ? line : `-${line.slice(1)}`]
    return now ? [`+${line.slice(1)}`] : []
  })
}

/** Between new lines, an empty one without a mark may be new as well. */
const withNewEmptyLines = ({ lines }: Chunk): ReadonlyArray<string> | undefined => {
  const isBetweenNew = (index: number) =>
    lines
      .slice(0, index)
      .findLast((line) => line !== "")
      ?.startsWith("+") === true &&
    lines
      .slice(index)
      .find((line) => line !== "")
      ?.startsWith("+") === true
  return lines.includes("") ? lines.map((line, index) => (line === "" && isBetweenNew(index) ? "+" : line)) : undefined
}

const withEndOf = (text: string, neighbour: Line | undefined): Line =>
  neighbour ? { text: text.replace(/\r$/, ""), end: neighbour.end } : { text, end: "\n" }

interface Pair {
  readonly written: string
  readonly found: Line
}

/** An empty line has no indentation to go by. */
const isTelling = ({ written }: Pair) => written.trim() !== ""

/** Lines that stay are those of the file, however the patch spells them. New ones follow the neighbour before them. */
const replacementOf = (written: ReadonlyArray<string>, file: ReadonlyArray<Line>, start: number): Replacement => {
  const pairs = written
    .filter(isOld)
    .map((line, index): Pair => ({ written: line.slice(1), found: file[start + index]! }))
  let passed = 0
  let neighbour = pairs.find(isTelling) ?? pairs[0]!
  const lines = written.flatMap((line) => {
    if (!isOld(line)) {
      const text = shiftLine(line.slice(1), { written: neighbour.written, found: neighbour.found.text })
      return [withEndOf(text, neighbour.found)]
    }
    const pair = pairs[passed++]!
    if (isTelling(pair)) neighbour = pair
    return isNew(line) ? [pair.found] : []
  })
  return { start, count: pairs.length, lines }
}

/** New lines without neighbours go to the end. */
const appended = (chunk: Chunk, file: ReadonlyArray<Line>): Replacement => {
  const last = file.at(-1)
  const lines = newLines(chunk).map((text) => withEndOf(text, last))
  return { start: last?.text === "" ? file.length - 1 : file.length, count: 0, lines }
}

const find = (chunk: Chunk, texts: ReadonlyArray<string>, from: number) => {
  for (const lines of [chunk.lines, withoutLastEmptyLine(chunk), withNewEmptyLines(chunk)]) {
    if (!lines) continue
    const start = seekSequence(texts, oldLines({ lines }), from, chunk.is_end_of_file)
    if (start !== -1) return { lines, start }
  }
  return undefined
}

const computeReplacements = (filePath: string, chunks: ReadonlyArray<Chunk>, file: ReadonlyArray<Line>) =>
  Result.gen(function* () {
    const texts = file.map(({ text }) => text)
    const replacements: Array<Replacement> = []
    let cursor = 0
    for (const chunk of chunks) {
      const { change_context: context } = chunk
      if (context !== undefined) {
        const place = seekSequence(texts, [context], cursor)
        if (place === -1)
          return yield* Result.fail(new Refusal({ message: `Failed to find context '${context}' in ${filePath}` }))
        cursor = place + 1
      }
      if (oldLines(chunk).length === 0) {
        replacements.push(appended(chunk, file))
        continue
      }
      const found = find(chunk, texts, cursor)
      if (!found) {
        const message = `Failed to find expected lines in ${filePath}:\n${oldLines(chunk).join("\n")}`
        return yield* Result.fail(new Refusal({ message }))
      }
      const replacement = replacementOf(found.lines, file, found.start)
      replacements.push(replacement)
      cursor = replacement.start + replacement.count
    }
    return replacements.toSorted((a, b) => a.start - b.start)
  })

const apply = (file: ReadonlyArray<Line>, replacements: ReadonlyArray<Replacement>) => {
  let next = 0
  const pieces = replacements.map(({ start, count, lines }) => {
    const kept = file.slice(next, start)
    next = Math.max(next, start + count)
    return [...kept, ...lines]
  })
  return [...pieces.flat(), ...file.slice(next)]
}

/** What a file holds once it is patched. `filePath` only names it in refusals. */
export const deriveNewContentsFromChunks = (
  filePath: string,
  chunks: ReadonlyArray<Chunk>,
  originalText: string,
): Result.Result<Derived, Refusal> => {
  const old = splitBom(originalText)
  const file = linesOf(old.text)
  return Result.map(computeReplacements(filePath, chunks, file), (replacements) => {
    const { text: content, bom } = splitBom(textOf(apply(file, replacements)))
    return { unified_diff: generateUnifiedDiff(old.text, content), content, bom: bom || old.bom }
  })
}
