import { Schema } from "effect"

export const Verdict = Schema.Literals(["allow", "deny"])
export type Verdict = typeof Verdict.Type

/** Allows or denies an action, such as the use of a provider, on the resources that match. */
export const Statement = Schema.Struct({
  action: Schema.String,
  resource: Schema.String,
  effect: Verdict,
})
export type Statement = typeof Statement.Type
