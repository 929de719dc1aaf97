/** Remembers results for as long as they are asked for between one `turnOver` and the next. */
export class Recollection<Result> {
  #earlier = new Map<string, Result>()
  #present = new Map<string, Result>()

  turnOver(): void {
    this.#earlier = this.#present
    this.#present = new Map()
  }

  get(key: string, make: () => Result): Result {
    const result = this.#present.get(key) ?? this.#earlier.get(key) ?? make()
    this.#present.set(key, result)
    return result
  }
}
