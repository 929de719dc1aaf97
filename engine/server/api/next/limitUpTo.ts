import { Schema } from "effect"
import { PositiveInt } from "../../../foundation/wholeNumbers.ts"

/** The size of a page in a query. */
export const limitUpTo = (most: number) =>
  Schema.FiniteFromString.pipe(Schema.decodeTo(PositiveInt.check(Schema.isLessThanOrEqualTo(most))))

export const anyLimit = Schema.FiniteFromString.pipe(Schema.decodeTo(PositiveInt))
