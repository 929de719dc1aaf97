type Key = string | number

/** Lists that are sorted by a key. */
export const Binary = {
  /** Where the element with this key is, or else belongs. */
  search: <Element, K extends Key>(
    array: readonly Element[],
    id: K,
    key: (element: Element) => K,
  ): { readonly found: boolean; readonly index: number } => {
    let left = 0
    let right = array.length - 1
    while (left <= right) {
      const middle = Math.floor((left + right) / 2)
      const other = key(array[middle]!)
      if (other === id) return { found: true, index: middle }
      if (other < id) left = middle + 1
      else right = middle - 1
    }
    return { found: false, index: left }
  },

  /** Puts an element before those with the same key. */
  insert: <Element, K extends Key>(array: Element[], item: Element, key: (element: Element) => K): Element[] => {
    const id = key(item)
    let left = 0
    let right = array.length
    while (left < right) {
      const middle = Math.floor((left + right) / 2)
      if (key(array[middle]!) < id) left = middle + 1
      else right = middle
    }
    array.splice(left, 0, item)
    return array
  },
}
