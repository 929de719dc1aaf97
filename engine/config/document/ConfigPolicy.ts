import { Schema } from "effect"

/** Allows or denies an action, such as the use of a provider, on the resources that match. */
export const Statement = Schema.Struct({
  action: Schema.String,
  resource: Schema.String,
  effect: Schema.Literals(["allow", "deny"]),
})
