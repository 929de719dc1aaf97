import { Schema } from "effect"
import * as Identifier from "./Identifier.ts"

/** Identifiers of one kind, told from others by their prefix, and by their brand while they are compiled. */
export const identifierSchema = <const Brand extends string>(prefix: string, brand: Brand) =>
  Schema.String.check(Schema.isStartingWith(prefix)).pipe(Schema.brand<Brand>(brand as never))

/** The same with a maker: `ascending()` gives a new one, `ascending(id)` checks the given one. */
export const ascendingIdentifier = <const Brand extends string>(kind: Identifier.Kind, brand: Brand) => {
  const schema = identifierSchema(Identifier.prefixes[kind], brand)
  return Object.assign(schema, { ascending: (given?: string) => schema.make(Identifier.ascending(kind, given)) })
}
