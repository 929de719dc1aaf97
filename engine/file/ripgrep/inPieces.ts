/**
 * ripgrep keeps a line in memory as a whole, and something for each match in it. So it gets large files with breaks in their
 * endless lines, and what it finds is put back to its place here.
 */
import { Stream } from "effect"
import { createReadStream } from "node:fs"
import { open } from "node:fs/promises"
import { wideEncodingOf } from "../../foundation/filesystem/decodeText.ts"
import type { Match } from "../FileSystemMatch.ts"

const PIECE_BYTES = 2 ** 18
/** Longer matches in an endless line may be divided. */
const OVERLAP_BYTES = 2 ** 10
const newline = "\n".charCodeAt(0)

interface Break {
  /** Where ripgrep reads it. */
  readonly at: number
  /** Where that goes on with what it hasn't read yet. */
  readonly end: number
  /** Where the line that it divides begins in the file. */
  readonly lineStart: number
  /** How much further on in the file lies what ripgrep reads after it. */
  shift: number
}

const beginningOf = async (path: string): Promise<Buffer> => {
  await using file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(2 ** 16), 0, 2 ** 16, 0)
  return buffer.subarray(0, bytesRead)
}

const read = async function* (path: string, encoding: string | undefined, isWhole: boolean) {
  const decoder = encoding === undefined ? undefined : new TextDecoder(encoding)
  for await (const chunk of createReadStream(path, { highWaterMark: PIECE_BYTES })) {
    const text: Buffer = decoder ? Buffer.from(decoder.decode(chunk, { stream: true })) : chunk
    const end = isWhole ? -1 : text.indexOf(0)
    yield end < 0 ? text : text.subarray(0, end)
    if (end >= 0) return
  }
}

export interface Pieces {
  readonly content: Stream.Stream<Uint8Array>
  /** Nothing for a further match in the same line. The matches come in their order. */
  readonly placeOf: (match: Match) => Match | undefined
}

/** Nothing if it can't be read, or is no text, such as a picture, and nobody `asked` for just this file. */
export const inPieces = async (path: string, isAsked: boolean): Promise<Pieces | undefined> => {
  const beginning = await beginningOf(path).catch(() => undefined)
  const encoding = beginning && wideEncodingOf(beginning)
  if (!beginning || (!isAsked && !encoding && beginning.includes(0))) return undefined

  const breaks: Array<Break> = []
  /** Where the last line with a match begins. */
  let matched = -1
  const content = async function* () {
    let [sent, lineStart] = [0, 0]
    for await (const text of read(path, encoding, isAsked)) {
      const latest = breaks.at(-1)
      // The rest of an endless line that has matched would only take time.
      const isKnown = latest?.end === sent && lineStart === matched
      const news = isKnown ? text.subarray(text.includes(newline) ? text.indexOf(newline) : text.length) : text
      if (latest) latest.shift += text.length - news.length
      if (news.length === 0) continue
      yield news
      const shift = latest?.shift ?? 0
      const last = news.lastIndexOf(newline)
      if (last >= 0) lineStart = sent + last + 1 + shift
      sent += news.length
      if (last >= 0 || sent + shift - lineStart < PIECE_BYTES) continue
      // Once more, for what the break divides.
      const again = news.subarray(-OVERLAP_BYTES)
      yield Buffer.concat([Buffer.of(newline), again])
      const at = sent
      sent += 1 + again.length
      breaks.push({ at, end: sent, lineStart, shift: shift - 1 - again.length })
    }
  }

  const placeOf = (match: Match) => {
    const index = breaks.findLastIndex(({ at }) => at < match.offset)
    const { at, lineStart, shift } = breaks[index] ?? { at: undefined, lineStart: 0, shift: 0 }
    const start = match.offset + shift
    const offset = at === match.offset - 1 ? lineStart : start
    if (offset === matched) return undefined
    matched = offset
    const inLine = start - offset
    const submatches = match.submatches.map((one) => ({ ...one, start: one.start + inLine, end: one.end + inLine }))
    return { ...match, line: match.line - index - 1, offset, submatches }
  }
  // As far as it can be read.
  const readable = Stream.catchCause(Stream.fromAsyncIterable(content(), String), () => Stream.empty)
  return { content: readable, placeOf }
}
