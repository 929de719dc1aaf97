import { Option, Schema, SchemaGetter } from "effect"

/** A field that may be missing. Where a value holds `undefined` for it, encoding leaves the field out. */
export const optionalOmitted = <S extends Schema.Top>(schema: S) =>
  Schema.optionalKey(schema).pipe(
    Schema.decodeTo(Schema.optional(Schema.toType(schema)), {
      decode: SchemaGetter.passthrough(),
      encode: SchemaGetter.transformOptional(Option.filter((value) => value !== undefined)),
    }),
  )
