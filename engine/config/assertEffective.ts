import { Effect, Predicate } from "effect"
import { dirname } from "node:path"
import { isDeepStrictEqual } from "node:util"
import { InvalidError } from "./ConfigErrorV1.ts"
import type { Layer, MergedConfig } from "./MergedConfig.ts"
import { mergeConfig } from "./mergeConfig.ts"
import type { Patch } from "./writeConfig.ts"

type Keys = ReadonlyArray<string>

/** A text in place of an object is about all of its members, as in `"bash": "deny"`. */
const memberOf = (value: unknown, key: string): unknown => {
  if (!Predicate.isObject(value)) return value
  return Object.hasOwn(value, key) ? Reflect.get(value, key) : undefined
}

const valueAt = (value: unknown, keys: Keys): unknown => keys.reduce(memberOf, value)

/** The keys and values that a patch sets. Later layers replace lists whole, and an empty object sets nothing. */
const settingsIn = (value: unknown, keys: Keys = []): ReadonlyArray<readonly [keys: Keys, value: unknown]> =>
  Predicate.isObject(value)
    ? Object.entries(value).flatMap(([key, member]) => settingsIn(member, [...keys, key]))
    : [[keys, value]]

/** These add up over all layers. */
const additive = ["instructions", "plugin"]

/** The layers that win over a file, which may have been loaded twice. None are known of a file that was made since. */
const layersAfter = (layers: ReadonlyArray<Layer>, path: string): ReadonlyArray<Layer> => {
  const itself = layers.findLastIndex(({ source }) => source === path)
  const place = itself < 0 ? layers.findIndex(({ source }) => source === dirname(path)) : itself
  return place < 0 ? [] : layers.slice(place + 1)
}

interface Loaded {
  readonly config: MergedConfig
  readonly layers: ReadonlyArray<Layer>
}

/**
 * Refuses a change that nobody would see, since a layer after the file says otherwise, and names that layer. Clients send back
 * whole what they have read: what stays as it is changes nothing.
 */
export const assertEffective = ({ config, layers }: Loaded, path: string, patch: Patch) => {
  const later = layersAfter(layers, path)
  const merged = later.map((layer) => layer.config).reduce(mergeConfig, {})
  const isLost = ([keys, value]: readonly [Keys, unknown]) =>
    !additive.includes(keys[0] ?? "") &&
    valueAt(merged, keys) !== undefined &&
    !isDeepStrictEqual(value, valueAt(merged, keys)) &&
    !isDeepStrictEqual(value, valueAt(config, keys))
  const [keys] = settingsIn(patch).find(isLost) ?? []
  const layer = keys && later.findLast((each) => valueAt(each.config, keys) !== undefined)
  if (!keys || !layer) return Effect.void
  const message = `"${keys.join(".")}" is set here, which wins over ${path}`
  return Effect.die(new InvalidError({ path: layer.source, issues: [{ message, path: keys }] }))
}
