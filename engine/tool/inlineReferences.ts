import { Predicate } from "effect"

type Node = Readonly<Record<string, unknown>>

const nameIn = (reference: unknown): string | undefined =>
  typeof reference === "string" ? /^#\/(?:\$defs|definitions)\/(.*)$/.exec(reference)?.[1] : undefined

const refersTo = (value: unknown): boolean =>
  Predicate.isObjectOrArray(value) &&
  (nameIn((value as Node)["$ref"]) !== undefined || Object.values(value).some(refersTo))

/** Puts definitions where they are referred to. One that holds itself stays a reference there, and the definitions stay. */
export const inlineReferences = ({ $defs: definitions = {}, ...root }: Node): Node => {
  const inline = (value: unknown, within: ReadonlyArray<string>): unknown => {
    if (Array.isArray(value)) return value.map((item) => inline(item, within))
    if (!Predicate.isObject(value)) return value
    const { $ref, ...own } = value as Node
    const name = nameIn($ref)
    const definition = name === undefined || within.includes(name) ? undefined : (definitions as Node)[name]
    if (name !== undefined && Predicate.isObject(definition))
      return inline({ ...definition, ...own }, [...within, name])
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, inline(member, within)]))
  }
  const whole = inline(root, []) as Node
  return refersTo(whole) ? { ...whole, $defs: definitions } : whole
}
