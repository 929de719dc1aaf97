/** Maps and sets. What enumerates them gives arrays. */
import { InterpreterRuntimeError } from "../value/errors.ts"
import { SandboxMap, SandboxSet, type Value } from "../value/Value.ts"
import { type Methods, methodOf, requireCallback } from "./members.ts"

/**
 * Only the first two places count. A pair that is too short leaves undefined: ["a"] maps "a" to
 * undefined.
 */
const entryOf = (pair: Value): [Value, Value] => {
  if (!Array.isArray(pair)) throw new InterpreterRuntimeError("new Map(...) expects [key, value] pairs.")
  return [pair[0], pair[1]]
}

/**
 * The new map has entries of its own, but shares the keys and values themselves with its source.
 * If a key is repeated the last pair wins: ["a", 1] and ["a", 2] leave one entry, with 2.
 */
export const constructMap = (init: Value): SandboxMap => {
  if (init === undefined || init === null) return new SandboxMap(new Map())
  if (init instanceof SandboxMap) return new SandboxMap(new Map(init.host))
  if (Array.isArray(init)) return new SandboxMap(new Map(init.map(entryOf)))
  throw new InterpreterRuntimeError("new Map(...) expects an array of [key, value] pairs, a Map, or no argument.")
}

export const constructSet = (init: Value): SandboxSet => {
  if (init === undefined || init === null) return new SandboxSet(new Set())
  if (init instanceof SandboxSet) return new SandboxSet(new Set(init.host))
  // A string is taken by its characters and repeats collapse, so "aab" gives a set of "a" and "b".
  if (Array.isArray(init) || typeof init === "string") return new SandboxSet(new Set<Value>(init))
  throw new InterpreterRuntimeError("new Set(...) expects an array, Set, string, or no argument.")
}

const mapMethods: Methods<SandboxMap> = {
  // Keys are compared as the host's Map does: objects by identity, and NaN equals itself.
  get: ({ host }, [key]) => host.get(key),
  has: ({ host }, [key]) => host.has(key),
  set: (map, [key, value]) => {
    map.host.set(key, value)
    // The wrapper and not `host`, so that calls can be chained and the host's map doesn't reach
    // the program.
    return map
  },
  delete: ({ host }, [key]) => host.delete(key),
  clear: ({ host }) => host.clear(),
  keys: ({ host }) => [...host.keys()],
  values: ({ host }) => [...host.values()],
  // Each pair is a new array, so changing one doesn't change the map.
  entries: ({ host }) => [...host],
  forEach: (map, [callback]) => {
    const visit = requireCallback(callback, "Map.forEach")
    // Goes over a copy: entries added by the callback are not visited, and those it deletes still
    // are.
    for (const [key, value] of [...map.host]) visit.call([value, key, map])
    return undefined
  },
}

const setMethods: Methods<SandboxSet> = {
  has: ({ host }, [item]) => host.has(item),
  add: (set, [item]) => {
    set.host.add(item)
    return set
  },
  delete: ({ host }, [item]) => host.delete(item),
  clear: ({ host }) => host.clear(),
  keys: ({ host }) => [...host],
  values: ({ host }) => [...host],
  // Pairs that hold the item twice, as a set has no keys; for the same reason forEach passes it as
  // both value and key.
  entries: ({ host }) => [...host.entries()],
  forEach: (set, [callback]) => {
    const visit = requireCallback(callback, "Set.forEach")
    for (const item of [...set.host]) visit.call([item, item, set])
    return undefined
  },
}

/**
 * `size` is a plain value read at that moment; any other key is looked up as a method.
 */
export const mapMember = (map: SandboxMap, key: string | number): Value =>
  key === "size" ? map.host.size : methodOf(mapMethods, map, key)

export const setMember = (set: SandboxSet, key: string | number): Value =>
  key === "size" ? set.host.size : methodOf(setMethods, set, key)
