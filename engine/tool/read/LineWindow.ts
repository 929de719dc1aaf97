/** The part of a long text that a model sees at once, cut out while the text streams by. */

export const MAX_LINE_LENGTH = 2000
export const MAX_LINE_SUFFIX = `... (line truncated to ${MAX_LINE_LENGTH} chars)`
export const MAX_BYTES = 50 * 1024
export const MAX_BYTES_LABEL = `${MAX_BYTES / 1024} KB`

export interface Lines {
  readonly lines: ReadonlyArray<string>
  /** The number of the first line. */
  readonly offset: number
  /** All lines of the file, or those up to where reading stopped. */
  readonly count: number
  /** The lines were too many bytes. */
  readonly cut: boolean
  /** There are lines after these. */
  readonly more: boolean
}

interface Budget {
  readonly bytes: number
  /** What a line takes of it, with what sets it apart from the one before. */
  readonly sizeOf: (line: string, isFirst: boolean) => number
}

const asText: Budget = {
  bytes: MAX_BYTES,
  sizeOf: (line, isFirst) => Buffer.byteLength(line) + (isFirst ? 0 : 1),
}

/** A character may be two units long: half of one is none. */
const shorten = (line: string) =>
  line.length > MAX_LINE_LENGTH ? line.slice(0, MAX_LINE_LENGTH).toWellFormed() + MAX_LINE_SUFFIX : line

export class LineWindow {
  readonly #limit: number
  readonly #offset: number
  readonly #budget: Budget
  readonly #lines: Array<string> = []
  #count = 0
  #bytes = 0
  #cut = false
  /** The line that hasn't ended yet, as far as it matters; nothing between two lines. */
  #open: string | undefined

  constructor(limit: number, offset: number, budget = asText) {
    this.#limit = limit
    this.#offset = offset
    this.#budget = budget
  }

  /** Takes the next piece of the text. False when no more is needed. */
  add(piece: string): boolean {
    let start = 0
    for (let end = piece.indexOf("\n"); end !== -1 && !this.#cut; end = piece.indexOf("\n", start)) {
      this.#extend(piece.slice(start, end))
      this.#finishLine()
      start = end + 1
    }
    if (start < piece.length) this.#extend(piece.slice(start))
    return !this.#cut
  }

  /** Whatever follows isn't shown. */
  get isComplete(): boolean {
    return this.#cut || this.#count >= this.#offset + this.#limit - 1
  }

  end(): Lines {
    if (this.#open !== undefined && !this.#cut) this.#finishLine()
    const isAfter = this.#count >= this.#offset + this.#limit
    return {
      lines: this.#lines,
      offset: this.#offset,
      count: this.#count,
      cut: this.#cut,
      more: this.#cut || isAfter,
    }
  }

  /** One unit more than is shown tells that there is more, and another one may be a carriage return. */
  #extend(text: string) {
    const open = this.#open ?? ""
    this.#open = open + text.slice(0, Math.max(0, MAX_LINE_LENGTH + 2 - open.length))
  }

  #finishLine() {
    const line = shorten((this.#open ?? "").replace(/\r$/, ""))
    this.#open = undefined
    this.#count++
    if (this.#count < this.#offset || this.#lines.length >= this.#limit) return
    const size = this.#budget.sizeOf(line, this.#lines.length === 0)
    this.#cut = this.#bytes + size > this.#budget.bytes
    if (this.#cut) return
    this.#bytes += size
    this.#lines.push(line)
  }
}
