import { Schema } from "effect"

/** Identifiers of one kind, told from others by their prefix, and by their brand while they are compiled. */
export const identifierSchema = <const Brand extends string>(prefix: string, brand: Brand) =>
  Schema.String.check(Schema.isStartingWith(prefix)).pipe(Schema.brand<Brand>(brand as never))
