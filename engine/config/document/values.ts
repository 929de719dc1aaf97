/** The kinds of value of which configuration documents are made. */
import { Schema } from "effect"

export { NonNegativeInt, PositiveInt } from "../../foundation/wholeNumbers.ts"

/** A key that may be left out, with what it means to the person who writes it. Editors show the description. */
export const setting = <S extends Schema.Top>(schema: S, description: string) =>
  Schema.optionalKey(schema).pipe(Schema.annotateKey({ description }))

export const Strings = Schema.Array(Schema.String)
export const StringMap = Schema.Record(Schema.String, Schema.String)
export const FreeMap = Schema.Record(Schema.String, Schema.Json)

/** "provider/model", split at the first slash. */
export const ModelReference = Schema.String

/** A map in which some names are known beforehand, for editors to offer. */
export const mapNaming = <S extends Schema.Top, const Name extends string>(schema: S, ...names: ReadonlyArray<Name>) =>
  Schema.StructWithRest(
    Schema.Struct(
      Object.fromEntries(names.map((name) => [name, Schema.optionalKey(schema)])) as Record<
        Name,
        Schema.optionalKey<S>
      >,
    ),
    [Schema.Record(Schema.String, schema)],
  )
