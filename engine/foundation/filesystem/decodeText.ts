/**
 * What people have written, whichever program they used. Spreadsheets often save tables in the older letters of Windows, and
 * its shell writes letters of 16 bits.
 */
import { isUtf8 } from "node:buffer"
import { Stream } from "effect"

const wideEncodings: Readonly<Record<string, string>> = { fffe: "utf-16le", feff: "utf-16be" }

/** Texts begin with a mark if their letters have zeros in them. */
export const wideEncodingOf = (beginning: Uint8Array): string | undefined =>
  wideEncodings[Buffer.from(beginning.subarray(0, 2)).toString("hex")]

const decodeLine = (line: string) => {
  const bytes = Buffer.from(line, "latin1")
  return new TextDecoder(isUtf8(bytes) ? "utf-8" : "windows-1252").decode(bytes)
}

/** Several programs may have written the lines of a log, and one of them may have stopped within a letter. */
const decodeLines = (bytes: Uint8Array) =>
  isUtf8(bytes)
    ? new TextDecoder().decode(bytes)
    : Buffer.from(bytes)
        .toString("latin1")
        .replace(/[^\n]+/g, decodeLine)

const decoderFor = (beginning: Uint8Array): ((bytes: Uint8Array) => string) => {
  const encoding = wideEncodingOf(beginning)
  if (!encoding) return decodeLines
  const decoder = new TextDecoder(encoding)
  return (bytes) => decoder.decode(bytes, { stream: true })
}

export const decodeText = (bytes: Uint8Array): string => decoderFor(bytes)(bytes)

/** The letter at the end, which may go on in the next piece. */
const lastLetter = /[\xc2-\xf4][\x80-\xbf]{0,2}$/

class Pieces {
  #decode: ((bytes: Uint8Array) => string) | undefined
  #rest: Uint8Array = Buffer.of()

  add(piece: Uint8Array): string {
    this.#decode ??= decoderFor(piece)
    const bytes = Buffer.concat([this.#rest, piece])
    const [last = ""] = lastLetter.exec(bytes.toString("latin1", bytes.length - 3)) ?? []
    const length = bytes.length - last.length
    this.#rest = bytes.subarray(length)
    return this.#decode(bytes.subarray(0, length))
  }

  end(): string {
    return this.#decode?.(this.#rest) ?? ""
  }
}

/** The same for a text that comes in pieces. */
export const decodePieces: <E, R>(bytes: Stream.Stream<Uint8Array, E, R>) => Stream.Stream<string, E, R> =
  Stream.mapAccum(
    () => new Pieces(),
    (pieces, piece: Uint8Array) => [pieces, [pieces.add(piece)]] as const,
    { onHalt: (pieces) => [pieces.end()] },
  )
