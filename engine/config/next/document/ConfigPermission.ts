/** What agents may do to which resources. */
import { Schema } from "effect"

export const Verdict = Schema.Literals(["allow", "deny", "ask"]).annotate({ identifier: "PermissionV2.Effect" })
export type Verdict = typeof Verdict.Type

/** Wildcard patterns of actions and resources. The last rule that matches decides. */
export const Rule = Schema.Struct({ action: Schema.String, resource: Schema.String, effect: Verdict }).annotate({
  identifier: "PermissionV2.Rule",
})
export type Rule = typeof Rule.Type

export const Ruleset = Schema.Array(Rule).annotate({ identifier: "PermissionV2.Ruleset" })
export type Ruleset = typeof Ruleset.Type
