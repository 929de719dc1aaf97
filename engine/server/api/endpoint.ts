import { Schema, SchemaGetter } from "effect"
import * as OpenApi from "effect/http-api/OpenApi"
import { NonNegativeInt } from "../../foundation/wholeNumbers.ts"
import { WorkspaceRoutingQueryFields } from "../instance/requestLocation.ts"

/** The query of a route that runs in an instance and takes more than its place. */
export const instanceQuery = <const Fields extends Schema.Struct.Fields>(fields: Fields) => ({
  ...WorkspaceRoutingQueryFields,
  ...fields,
})

/** How the published document calls an endpoint. */
export const named = (identifier: string, summary?: string, description?: string) =>
  OpenApi.annotations({ identifier, ...(summary && { summary }), ...(description && { description }) })

export const described = <S extends Schema.Top>(schema: S, description: string) => schema.annotate({ description })

/** "true" or "1", "false" or "0". */
export const QueryBoolean = Schema.Literals(["true", "false", "1", "0"]).pipe(
  Schema.decodeTo(Schema.Boolean, {
    decode: SchemaGetter.transform((text) => text === "true" || text === "1"),
    encode: SchemaGetter.transform((value) => (value ? "true" : "false")),
  }),
)

export const QueryNumber = Schema.FiniteFromString

/** A whole number, from 0 on. */
export const QueryCount = Schema.FiniteFromString.pipe(Schema.decodeTo(NonNegativeInt))
