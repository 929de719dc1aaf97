import { Predicate } from "effect"

/** The last rule that matches decides, and decoding has already put the rules in the order that counts. */
const ordered = new Set(["permission"])

/** Decoded objects follow their schema; this gives their keys the order that they have in the document. */
export const keepKeyOrder = <A>(document: unknown, decoded: A): A => {
  if (Array.isArray(document) && Array.isArray(decoded))
    return decoded.map((item, index) => keepKeyOrder(document[index], item)) as A
  if (!Predicate.isObject(document) || !Predicate.isObject(decoded)) return decoded
  const keys = new Set([...Object.keys(document).filter((key) => Object.hasOwn(decoded, key)), ...Object.keys(decoded)])
  return Object.fromEntries(
    [...keys].map((key) => [key, ordered.has(key) ? decoded[key] : keepKeyOrder(document[key], decoded[key])]),
  ) as A
}
