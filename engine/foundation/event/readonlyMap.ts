/** A view of a map that offers no way to change it. */
export const readonlyMap = <K, V>(map: ReadonlyMap<K, V>): ReadonlyMap<K, V> => ({
  size: map.size,
  get: (key) => map.get(key),
  has: (key) => map.has(key),
  keys: () => map.keys(),
  values: () => map.values(),
  entries: () => map.entries(),
  forEach: (visit) => map.forEach(visit),
  [Symbol.iterator]: () => map[Symbol.iterator](),
})
