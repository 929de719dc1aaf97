/**
 * Merges settings from the weakest to the strongest. An absent value never erases an earlier one. What comes back can be
 * one of the arguments itself.
 */
import { GenerationOptions, HttpOptions, isRecord, type JsonObject, type ProviderOptions } from "./Options.ts"

type Maybe<A> = ReadonlyArray<A | undefined>

const isPresent = <A>(value: A | undefined): value is A => value !== undefined

const orAbsent = <A>(entries: ReadonlyMap<string, A>): Readonly<Record<string, A>> | undefined =>
  entries.size > 0 ? Object.fromEntries(entries) : undefined

/** Records merge into each other; everything else, lists included, is replaced whole. */
export const mergeJsonRecords = (...records: Maybe<JsonObject>): JsonObject | undefined => {
  const present = records.filter(isPresent)
  const [only] = present
  if (present.length === 1 && Object.values(only!).every(isPresent)) return only
  const merged = new Map<string, unknown>()
  for (const [key, value] of present.flatMap(Object.entries<unknown>)) {
    const earlier = merged.get(key)
    if (isRecord(earlier) && isRecord(value)) merged.set(key, mergeJsonRecords(earlier, value))
    else if (isPresent(value)) merged.set(key, value)
  }
  return orAbsent(merged)
}

/** Keys are compared exactly, those of headers too. */
export const mergeStringRecords = (
  ...records: Maybe<Readonly<Record<string, string>>>
): Readonly<Record<string, string>> | undefined => {
  const present = records.filter(isPresent)
  if (present.length === 1) return present[0]
  return orAbsent(new Map(present.flatMap(Object.entries<string>).filter(([, value]) => isPresent(value))))
}

export const mergeProviderOptions = (...options: Maybe<ProviderOptions>): ProviderOptions | undefined => {
  const merged = new Map<string, JsonObject>()
  for (const [provider, added] of options.filter(isPresent).flatMap(Object.entries<JsonObject>)) {
    const together = mergeJsonRecords(merged.get(provider), added)
    if (together) merged.set(provider, together)
  }
  return orAbsent(merged)
}

export const mergeHttpOptions = (...options: Maybe<HttpOptions>): HttpOptions | undefined => {
  const body = mergeJsonRecords(...options.map((one) => one?.body))
  const headers = mergeStringRecords(...options.map((one) => one?.headers))
  const query = mergeStringRecords(...options.map((one) => one?.query))
  return body || headers || query ? new HttpOptions({ body, headers, query }) : undefined
}

export const mergeGenerationOptions = (...options: Maybe<GenerationOptions>): GenerationOptions | undefined => {
  const set = options.filter(isPresent).flatMap((one) => Object.entries(one).filter(([, value]) => isPresent(value)))
  return set.length > 0 ? new GenerationOptions(Object.fromEntries(set)) : undefined
}
