interface Rules<Item, Wanted> {
  /** Stands for any run of items. */
  readonly star: Wanted
  readonly fits: (item: Item, wanted: Wanted) => boolean
  /** Whether a star may stand for the item, too. */
  readonly isCovered?: (item: Item) => boolean
}

/** Only the last star is ever tried again, so that a long row with many stars takes no more than its length allows. */
export const matchesRow = <Item, Wanted>(
  row: ReadonlyArray<Item>,
  pattern: ReadonlyArray<Wanted>,
  { star, fits, isCovered = () => true }: Rules<Item, Wanted>,
): boolean => {
  let [position, next] = [0, 0]
  let [lastStar, afterStar] = [-1, 0]
  while (position < row.length) {
    const wanted = pattern[next]
    if (wanted === star) {
      lastStar = next++
      afterStar = position
    } else if (wanted !== undefined && fits(row[position]!, wanted)) {
      position++
      next++
    } else if (lastStar >= 0 && isCovered(row[afterStar]!)) {
      position = ++afterStar
      next = lastStar + 1
    } else return false
  }
  while (pattern[next] === star) next++
  return next === pattern.length
}
