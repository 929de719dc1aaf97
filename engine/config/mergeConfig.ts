import { Predicate } from "effect"

type Members = Readonly<Record<string, unknown>>

const mergeMembers = (earlier: Members, later: Members): Members => {
  const merged = new Map(Object.entries(earlier))
  for (const [key, value] of Object.entries(later)) {
    const before = merged.get(key)
    merged.set(key, Predicate.isObject(before) && Predicate.isObject(value) ? mergeMembers(before, value) : value)
  }
  return Object.fromEntries([...merged].filter(([, value]) => value !== undefined))
}

/** The later value wins, key by key at every depth. A later `undefined` removes the key; lists are replaced whole. */
export const mergeConfig = <A extends object>(earlier: A, later: { readonly [K in keyof A]?: A[K] | undefined }): A =>
  mergeMembers(earlier as Members, later as Members) as A

interface Instructed {
  readonly instructions?: ReadonlyArray<string>
}

/** The same, but the instructions of both layers count, each once. */
export const mergeConfigConcatArrays = <A extends Instructed>(earlier: A, later: A): A => {
  const merged = mergeConfig(earlier, later)
  if (!earlier.instructions || !later.instructions) return merged
  return { ...merged, instructions: [...new Set([...earlier.instructions, ...later.instructions])] }
}
