import { Effect, Schema } from "effect"
import { isBinaryFile } from "../read/isBinaryFile.ts"
import type { LineWindow } from "../read/LineWindow.ts"

export class BinaryFileError extends Schema.TaggedError<BinaryFileError>()("ReadTool.BinaryFileError", {
  resource: Schema.String,
}) {
  override get message() {
    return `Cannot read binary file: ${this.resource}`
  }
}

export class MalformedUtf8Error extends Schema.TaggedError<MalformedUtf8Error>()("ReadTool.MalformedUtf8Error", {
  resource: Schema.String,
}) {
  override get message() {
    return `File is not valid UTF-8: ${this.resource}`
  }
}

type Malformed = BinaryFileError | MalformedUtf8Error

const lineFeed = 10

/** So much of a line tells whether it is text. */
const telling = 4096

/** Takes the bytes of a file for a window, line by line: what follows the lines in it may be anything. */
export class StrictText {
  readonly #resource: string
  readonly #window: LineWindow
  readonly #decoder = new TextDecoder("utf-8", { fatal: true })
  /** The beginning of a line whose rest comes with the next bytes. */
  #rest: Uint8Array = new Uint8Array()
  #isWithinLine = false
  #hasMore = false

  constructor(resource: string, window: LineWindow) {
    this.#resource = resource
    this.#window = window
  }

  /** Whether the file goes on after the window. */
  get hasMore(): boolean {
    return this.#hasMore
  }

  /** Gives false when the window needs no more. */
  add(chunk: Uint8Array): Effect.Effect<boolean, Malformed> {
    return this.#reading(() => {
      const bytes = Buffer.concat([this.#rest, chunk])
      let start = 0
      for (let end = bytes.indexOf(lineFeed); end !== -1; end = bytes.indexOf(lineFeed, start)) {
        if (!this.#add(bytes.subarray(start, end + 1))) return false
        start = end + 1
      }
      const rest = bytes.subarray(start)
      const isLong = rest.length >= telling
      this.#rest = isLong ? new Uint8Array() : rest
      return !isLong || this.#add(rest)
    })
  }

  get end(): Effect.Effect<boolean, Malformed> {
    return this.#reading(() => {
      if (this.#hasMore || (this.#rest.length > 0 && !this.#add(this.#rest))) return false
      return this.#window.add(this.#decoder.decode())
    })
  }

  #add(piece: Uint8Array): boolean {
    this.#hasMore = this.#window.isComplete
    if (this.#hasMore) return false
    if (piece.includes(0) || (!this.#isWithinLine && isBinaryFile("", piece)))
      throw new BinaryFileError({ resource: this.#resource })
    this.#isWithinLine = piece.at(-1) !== lineFeed
    this.#hasMore = !this.#window.add(this.#decoder.decode(piece, { stream: true }))
    return !this.#hasMore
  }

  #reading(work: () => boolean): Effect.Effect<boolean, Malformed> {
    return Effect.try({
      try: work,
      catch: (error) =>
        error instanceof BinaryFileError ? error : new MalformedUtf8Error({ resource: this.#resource }),
    })
  }
}
