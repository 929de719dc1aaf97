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

/** So much of a line tells whether it is text. */
const telling = 4096

/** Takes a text for a window, line by line: what follows the lines in it may be anything. */
export class StrictText {
  readonly #resource: string
  readonly #window: LineWindow
  /** The beginning of a line whose rest comes with the next piece. */
  #rest = ""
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
  add(piece: string): Effect.Effect<boolean, BinaryFileError> {
    return this.#reading(() => {
      const text = this.#rest + piece
      let start = 0
      for (let end = text.indexOf("\n"); end !== -1; end = text.indexOf("\n", start)) {
        if (!this.#add(text.slice(start, end + 1))) return false
        start = end + 1
      }
      const rest = text.slice(start)
      const isLong = rest.length >= telling
      this.#rest = isLong ? "" : rest
      return !isLong || this.#add(rest)
    })
  }

  get end(): Effect.Effect<boolean, BinaryFileError> {
    return this.#reading(() => !this.#hasMore && this.#rest !== "" && this.#add(this.#rest))
  }

  #add(piece: string): boolean {
    this.#hasMore = this.#window.isComplete
    if (this.#hasMore) return false
    if (piece.includes("\0") || (!this.#isWithinLine && isBinaryFile("", Buffer.from(piece))))
      throw new BinaryFileError({ resource: this.#resource })
    this.#isWithinLine = !piece.endsWith("\n")
    this.#hasMore = !this.#window.add(piece)
    return !this.#hasMore
  }

  #reading(work: () => boolean): Effect.Effect<boolean, BinaryFileError> {
    return Effect.try({ try: work, catch: (error) => error as BinaryFileError })
  }
}
