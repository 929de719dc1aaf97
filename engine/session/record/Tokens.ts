import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"

const { Finite } = Schema

const counts = {
  input: Finite,
  output: Finite,
  reasoning: Finite,
  cache: Schema.Struct({ read: Finite, write: Finite }),
}

/** What one step or one answer used. */
export const Tokens = Schema.Struct({ total: optionalOmitted(Finite), ...counts })
export type Tokens = typeof Tokens.Type

/** What a session has used so far. */
export const TokenTotals = Schema.Struct(counts)
export type TokenTotals = typeof TokenTotals.Type
