/** Counted, as every position and length here, in the units of JavaScript's texts. */
export const BUFFER_LIMIT = 2 * 1024 * 1024

const blockSize = 64 * 1024

/**
 * The last part of what a program has printed, and where in the whole of it that part begins. A busy program prints tens
 * of thousands of pieces a second: they are joined in blocks, and leave as blocks.
 */
export class RecentOutput {
  /** How much there has been so far. */
  end = 0
  #blocks: Array<string> = []
  /** Where the first block begins. */
  #origin = 0
  #latest: Array<string> = []
  #latestLength = 0

  get start(): number {
    return Math.max(0, this.end - BUFFER_LIMIT)
  }

  append(text: string): void {
    this.end += text.length
    this.#latest.push(text)
    this.#latestLength += text.length
    if (this.#latestLength >= blockSize) this.#closeBlock()
    while (this.#blocks[0] !== undefined && this.#origin + this.#blocks[0].length <= this.start)
      this.#origin += this.#blocks.shift()!.length
  }

  /** What came after the position, as far as it is still here. */
  since(position: number): string {
    if (position >= this.end) return ""
    return [...this.#blocks, ...this.#latest].join("").slice(Math.max(position, this.start) - this.#origin)
  }

  #closeBlock() {
    this.#blocks.push(this.#latest.join(""))
    this.#latest = []
    this.#latestLength = 0
  }
}
